'use strict';
// What JavaScript may do to the add-on at the wrong moment, against a simulated device.
const assert = require('node:assert');
const { spawn, spawnSync } = require('node:child_process');
const { once } = require('node:events');
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { Worker } = require('node:worker_threads');
const { adb, until } = require('./device/folder');
const native = require(process.env.NATIVE_ADDON);

function commandLines() {
  return fs.readdirSync('/proc').flatMap((id) => {
    try {
      return /^\d+$/.test(id) ? [fs.readFileSync(`/proc/${id}/cmdline`, 'latin1').replaceAll('\0', ' ')] : [];
    } catch {
      return [];
    }
  });
}

test('a worker that uses the add-on may be ended at any moment', async () => {
  const script = `
    const native = require(process.env.NATIVE_ADDON);
    native.initialize(${JSON.stringify(adb)}, ${JSON.stringify(adb)});
    native.setVideoConfig(320, 240, 1_000_000, 1);
    native.setMetricsTraceConfig(Buffer.from('trace'));
    native.setAdbDevice('worker');
    require('node:worker_threads').parentPort.postMessage('ready');
    setInterval(() => {
      native.setVideoSnapshot(1);
      native.processMetrics(0, () => {
        require('node:worker_threads').parentPort.postMessage('in a callback');
        for (;;);
      });
    });`;
  for (const wait of [0, 10, 100, 300, 'in a callback']) {
    const worker = new Worker(script, { eval: true });
    await once(worker, 'message');
    await (wait === 'in a callback' ? once(worker, 'message') : sleep(wait));
    const start = Date.now();
    await worker.terminate();
    assert(Date.now() - start < 3000);
  }
});

test('as a worker ends, another environment may initialize', async () => {
  const worker = new Worker(
    `const native = require(process.env.NATIVE_ADDON);
     native.initialize(${JSON.stringify(adb)}, ${JSON.stringify(adb)});
     native.setAdbDevice('worker');
     require('node:worker_threads').parentPort.on('message', () => {}).postMessage('ready');`,
    { eval: true },
  );
  await once(worker, 'message');
  const ended = worker.terminate();
  for (let initialized = false; !initialized; ) {
    try {
      native.initialize(adb, __filename);
      initialized = true;
    } catch (error) {
      assert.strictEqual(error.message, 'Native already initialized');
    }
  }
  native.clearAdbDevice();
  await ended;
  native.clearAdbDevice();
});

test('another environment neither uses nor ends the context', async () => {
  const worker = new Worker(
    `const native = require(process.env.NATIVE_ADDON);
     const outcome = (call) => { try { call(); } catch (error) { return error.message; } };
     require('node:worker_threads').parentPort.postMessage([
       outcome(() => native.initialize('adb', 'service')), outcome(() => native.clearAdbDevice())]);`,
    { eval: true },
  );
  const [messages] = await once(worker, 'message');
  assert.deepStrictEqual(messages, ['Native already initialized', 'Native not initialized']);
  await worker.terminate();
  native.clearAdbDevice();
});

test('numbers and buffers that make no sense are refused', () => {
  for (const time of [NaN, Infinity, -1e10, 2 ** 63 / 1e9]) {
    assert.throws(() => native.setVideoSnapshot(time), TypeError);
  }
  native.setVideoSnapshot(-0.1);
  for (const fetch of [native.fetchVideoFrame, native.fetchVideoSnapshotFrame]) {
    const pixels = Buffer.alloc(4 * 5 * 3 + 1, 7);
    fetch(pixels, 5, 3 + 65536); // the low 16 bits count
    assert(pixels.subarray(0, 60).every((byte) => byte === 0) && pixels[60] === 7);
    assert.throws(() => fetch(pixels, 4, 4), TypeError);
    assert.throws(() => fetch([], 1, 1), TypeError);
    // It is the bytes that count, not the elements.
    fetch(new Float64Array(2), 2, 2);
    fetch(new DataView(new ArrayBuffer(16)), 2, 2);
    fetch(Buffer.alloc(0), 0, 65535);
  }
});

test('callbacks may throw and call any function', async () => {
  native.setMetricsTraceConfig(Buffer.from('trace'));
  native.setAdbDevice('first');
  const samples = [];
  const collect = (time, ...sample) => samples.push(sample);
  await until(() => native.processMetrics(0, collect) || samples.length >= 4);
  assert.deepStrictEqual(samples.slice(0, 2), [
    ['frames', 'com.example.app', 1],
    ['battery', null, 0.5],
  ]);

  const problem = new Error('mine');
  const throwing = () => {
    throw problem;
  };
  for (const drain of [(callback) => native.processMetrics(0, callback), native.processLogInfo]) {
    let caught;
    await until(() => {
      try {
        drain(throwing);
      } catch (error) {
        caught = error;
      }
      return caught;
    });
    assert.strictEqual(caught, problem);
  }
  const lines = [];
  native.processLogInfo((line) => native.processLogInfo(assert.fail) || lines.push(line));
  assert.deepStrictEqual(lines, ['Device first is connected']);

  // The running call hands out everything.
  let calls = 0;
  await until(() => native.processMetrics(0, () => calls++ || native.processMetrics(0, assert.fail)) || calls);

  // Whatever ends the recording under the running call also ends the call.
  const config = Buffer.from('trace');
  for (const end of [
    () => native.setMetricsTraceConfig(config),
    () => native.clearMetricsTraceConfig() || native.setMetricsTraceConfig(config),
    () => native.setAdbDevice('second'),
    () => native.clearAdbDevice() || native.setAdbDevice('third'),
  ]) {
    calls = 0;
    await until(() => native.processMetrics(0, () => calls++ || end()) || calls);
    assert.strictEqual(calls, 1);
  }
  native.clearAdbDevice();
});

test('variables may be set while another thread chooses a device', () => {
  const script = `
    const worker = new (require('node:worker_threads').Worker)(\`
      const native = require(process.env.NATIVE_ADDON);
      native.initialize('/bin/false', '/dev/null');
      require('node:worker_threads').parentPort.postMessage('ready');
      for (let i = 0; i < 2000; i++) native.setAdbDevice(String(i));\`, { eval: true });
    worker.on('message', () => {
      let count = 0;
      const timer = setInterval(() => {
        for (let i = 0; i < 200; i++) process.env['VARIABLE_' + count++] = '';
      });
      worker.on('exit', () => clearInterval(timer));
    });`;
  const { status, signal, stderr } = spawnSync(process.execPath, ['-e', script], { encoding: 'utf8' });
  assert.deepStrictEqual([status, signal, stderr], [0, null, '']);
});

test('the process ends soon in every phase, and adb with it', async () => {
  const phases = {
    'adb hangs': { adb: { push: { delay: 60_000 } } },
    'adb keeps its output open': { adb: { start: { hold: true } } },
    'the device is silent': { silentHeartbeat: true },
    'the streams end': { endStreamAfter: 1 },
    'pictures and samples come': {},
  };
  const script = `
    const native = require(process.env.NATIVE_ADDON);
    native.initialize(${JSON.stringify(adb)}, ${JSON.stringify(adb)});
    native.setVideoConfig(320, 240, 1_000_000, 1);
    native.setMetricsTraceConfig(Buffer.from('trace'));
    native.setAdbDevice(process.argv[1]);
    setTimeout(() => {
      native.setVideoSnapshot(1);
      console.log(Date.now());
      if (process.argv[2] === 'exit') native.processMetrics(0, () => process.exit()) || process.exit();
    }, 3000);`;
  const leave = async (phase, way) => {
    const home = fs.mkdtempSync(path.join(process.env.DEVICE_FOLDER, 'phase-'));
    fs.writeFileSync(path.join(home, 'behaviour.json'), JSON.stringify(phases[phase]));
    const serial = path.basename(home);
    const child = spawn(process.execPath, ['-e', script, serial, way], {
      env: { ...process.env, DEVICE_FOLDER: home },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    let leaving;
    let errors = '';
    child.stdout.on('data', (time) => (leaving = Number(time)));
    child.stderr.on('data', (text) => (errors += text));
    const [code, signal] = await once(child, 'close');
    // The add-on writes nothing to the application's output.
    assert.deepStrictEqual([code, signal, errors], [0, null, ''], `${phase}, ${way}`);
    assert(Date.now() - leaving < 3000, `${phase}, ${way}: ${Date.now() - leaving} ms`);
    assert.deepStrictEqual(commandLines().filter((line) => line.includes(`-s ${serial}`)), [], phase);
  };
  await Promise.all(Object.keys(phases).flatMap((phase) => [leave(phase, 'exit'), leave(phase, 'return')]));
});
