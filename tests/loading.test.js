'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { test } = require('node:test');
const native = require(process.env.NATIVE_ADDON);

const functions = {
  initialize: 'Native initialization arguments are incorrect',
  processLogInfo: 'Native processLogInfo arguments are incorrect',
  processLogError: 'Native processLogError arguments are incorrect',
  clearAdbDevice: 'Native clearAdbDevice() arguments are incorrect',
  setAdbDevice: 'Native setAdbDevice arguments are incorrect',
  clearMetricsTraceConfig: 'Native clearMetricsTraceConfig() arguments are incorrect',
  setMetricsTraceConfig: 'Native setMetricsTraceConfig arguments are incorrect',
  processMetrics: 'Native processMetrics arguments are incorrect',
  clearVideoConfig: 'Native clearVideoConfig arguments are incorrect',
  setVideoConfig: 'Native setVideoConfig arguments are incorrect',
  fetchVideoFrame: 'Native fetchVideoFrame arguments are incorrect',
  clearVideoSnapshot: 'Native clearVideoSnapshot arguments are incorrect',
  setVideoSnapshot: 'Native setVideoSnapshot arguments are incorrect',
  fetchVideoSnapshotFrame: 'Native fetchVideoSnapshotFrame arguments are incorrect',
};

test('the add-on has its functions, which refuse work and wrong arguments', () => {
  assert.deepStrictEqual(Object.keys(native), Object.keys(functions));
  for (const name of Object.keys(functions).slice(1)) {
    assert.throws(() => native[name](), { name: 'TypeError', message: 'Native not initialized' });
  }
  assert.throws(() => native.initialize('adb'), { name: 'TypeError', message: functions.initialize });

  native.initialize('/bin/false', '/dev/null');
  assert.throws(() => native.initialize(), { name: 'TypeError', message: 'Native already initialized' });
  for (const name of Object.keys(functions).slice(1)) {
    assert.throws(() => native[name](Symbol('wrong'), 1), { name: 'TypeError', message: functions[name] });
  }
});

test('loaded again in the same environment, it goes on with what is there', () => {
  const addon = require.resolve(process.env.NATIVE_ADDON);
  delete require.cache[addon];
  const again = require(addon);
  assert.notStrictEqual(again, native);
  again.clearAdbDevice();
});

test('a copy of the add-on at another path loads beside it', () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'native-'));
  try {
    const copy = path.join(folder, 'Copy.node');
    fs.copyFileSync(process.env.NATIVE_ADDON, copy);
    assert.deepStrictEqual(Object.keys(require(copy)), Object.keys(native));
  } finally {
    fs.rmSync(folder, { recursive: true });
  }
});
