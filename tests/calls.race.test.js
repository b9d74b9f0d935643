'use strict';
const assert = require('node:assert');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { adb, behave, read, until } = require('./device/folder');
const native = require(process.env.NATIVE_ADDON);

test('random calls, also from callbacks, against a device that drops connections', async (t) => {
  let state = Number(process.env.SEED ?? Date.now() % 1e6) + 1;
  t.diagnostic(`SEED=${state - 1}`);
  const random = (limit) => (state = (state * 48271) % 2147483647) % limit;

  const pixels = Buffer.alloc(60 * 60 * 4);
  const seen = { samples: 0, pictures: 0, snapshots: 0 };
  const isDrawn = () => pixels.some((byte) => byte);
  // How often each is called, and what it does.
  const calls = [
    [0.3, () => native.clearAdbDevice()],
    [2, () => native.setAdbDevice(`device${random(2)}`)],
    [5, () => native.clearMetricsTraceConfig()],
    [30, () => native.setMetricsTraceConfig(Buffer.from('trace'))],
    [10, () => native.clearVideoConfig()],
    [20, () => native.setVideoConfig(160 + 16 * random(3), 240, 1_000_000, random(3))],
    [20, () => native.clearVideoSnapshot()],
    [500, () => native.setVideoSnapshot(random(2) * 1e9)],
    [1000, () => native.processLogInfo(() => random(9) || call())],
    [1000, () => native.processLogError(() => random(9) || call())],
    [3000, () => native.processMetrics(random(3), () => ++seen.samples && (random(50) || call()))],
    [3000, () => native.fetchVideoFrame(pixels, random(61), random(61)) || (seen.pictures += isDrawn())],
    [3000, () => native.fetchVideoSnapshotFrame(pixels, random(61), random(61)) || (seen.snapshots += isDrawn())],
  ];
  const total = calls.reduce((sum, [weight]) => sum + weight, 0);
  function call() {
    let at = random(total);
    calls.find(([weight]) => (at -= weight) < 0)[1]();
  }

  behave({ dropAfter: 3000 });
  native.initialize(adb, __filename);
  native.setAdbDevice('device0');
  const start = Date.now();
  for (; Date.now() < start + 10_000; await sleep(1)) call();
  t.diagnostic(JSON.stringify(seen));

  // After all that, everything still works.
  behave({});
  native.clearVideoSnapshot();
  native.setMetricsTraceConfig(Buffer.from('trace'));
  native.setVideoConfig(160, 240, 1_000_000, 3);
  native.setAdbDevice('device2');
  let samples = 0;
  await until(() => native.processMetrics(1, () => samples++) || samples);
  for (const draw of [native.fetchVideoFrame, native.fetchVideoSnapshotFrame]) {
    await until(() => native.setVideoSnapshot(1e9) || draw(pixels, 60, 60) || isDrawn());
  }
  assert.strictEqual(read('errors.log'), '');
});
