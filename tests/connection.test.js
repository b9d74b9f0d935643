'use strict';
const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { adb, behave, killService, read, until } = require('./device/folder');
const { numberIn } = require('./device/picture');
const native = require(process.env.NATIVE_ADDON);

const count = (file, text) => read(file).split('\n').filter((line) => line === text).length;

// The first samples that come, with their times counted from the first one. Between those of a track lies more than the
// spacing, in milliseconds.
async function samples(minimum, spacing) {
  const result = [];
  await until(() => native.processMetrics(spacing, (...sample) => result.push(sample)) || result.length >= minimum);
  const start = result[0][0];
  return result.slice(0, minimum).map(([time, ...rest]) => [Math.round((time - start) * 1000), ...rest]);
}
async function connectionProblem() {
  const lines = [];
  await until(() => native.processLogError((line) => lines.push(line)) || lines.length);
  return lines[0];
}
function pictureNumber() {
  const pixels = Buffer.alloc(320 * 240 * 4);
  native.fetchVideoFrame(pixels, 320, 240);
  return pixels[3] ? numberIn(pixels, 320, 240) : null;
}

// The counters start afresh with each trace.
const expected = [
  [0, 'frames', 'com.example.app', 1],
  [0, 'battery', null, 0.5],
  [30, 'frames', 'com.example.app', 4],
  [30, 'battery', null, 2],
];

test('pictures and samples come from the chosen device, whatever happens to its connection', async (t) => {
  native.initialize(adb, __filename);
  native.setMetricsTraceConfig(Buffer.from('trace'));
  native.setVideoConfig(320, 240, 1_000_000, 1);

  await t.test('samples have names and keep their distance', async () => {
    native.setAdbDevice('first');
    assert.deepStrictEqual(await samples(4, 25), expected);
    await until(pictureNumber);
    assert.match(read('calls.log'), /^first heartbeat\nfirst subscribeToTrace /);
  });

  await t.test('the service dies', async () => {
    killService('first');
    assert.match(await connectionProblem(), /^Device first: the connection broke: /);
    await until(() => count('commands.log', 'first start') === 2);
    assert.deepStrictEqual(await samples(4, 25), expected);
    await until(pictureNumber);
  });

  await t.test('a stream ends, or holds what is no element', async () => {
    behave({ badElementAt: 20, endStreamAfter: 30 });
    native.setAdbDevice('faulty');
    await until(pictureNumber);
    behave({});
    await until(() => {
      const number = pictureNumber();
      assert(number !== null, 'the last picture stays');
      return number > 40;
    });
    await samples(100, 0); // more than the first trace has when it ends
    assert.strictEqual(count('commands.log', 'faulty start'), 1);
  });

  await t.test('another device is chosen', async () => {
    behave({ haltAt: 20 });
    native.setAdbDevice('second');
    assert.strictEqual(pictureNumber(), null);
    assert.deepStrictEqual(await samples(4, 25), expected);
    await until(() => pictureNumber() === 19);
  });

  await t.test('configurations follow each other closely', async () => {
    behave({});
    native.setAdbDevice('third');
    await until(pictureNumber);
    const heartbeats = () => count('calls.log', 'third heartbeat');
    // Without an answer there is no next turn, which would start what is missing.
    const before = heartbeats();
    behave({ silentHeartbeat: true });
    await until(() => heartbeats() > before);
    for (let i = 0; i < 10; i++) {
      native.setVideoConfig(320, 240, 1_000_000, 1);
      await sleep(5);
      native.setVideoConfig(320, 240, 1_000_000, 2);
      await until(() => {
        assert.strictEqual(count('commands.log', 'third start'), 1);
        return pictureNumber() !== null;
      });
    }
  });

  await t.test('a problem that stays is told once', async () => {
    behave({});
    native.setVideoConfig(16384, 16384, 1_000_000, 1);
    native.setAdbDevice('large');
    await until(() => count('calls.log', 'large heartbeat') >= 3);
    const problems = [];
    native.processLogError((line) => line.startsWith('Device large') && problems.push(line));
    assert.deepStrictEqual(problems, ['Device large: there is no codec for pictures of 16384x16384']);
  });

  assert.strictEqual(read('errors.log'), '');
});

test('problems are told to processLogError, and to nobody else unless GLOG_v is set', () => {
  const script = (size) => `
    const native = require(process.env.NATIVE_ADDON);
    native.initialize(${JSON.stringify(adb)}, ${JSON.stringify(adb)});
    native.setVideoConfig(${size}, ${size}, 1_000_000, 1);
    native.setAdbDevice('troubled');
    setInterval(() => native.processLogError((line) => console.log(line) || process.exit()));`;
  for (const [size, behaviour, variables, problem, errors] of [
    [16384, {}, {}, /^Device troubled: there is no codec for pictures of 16384x16384\n$/, /^$/],
    [320, { garbage: true }, {}, /^Device troubled: the connection broke: Connection not open: /, /^$/],
    [320, { garbage: true }, { GLOG_v: '0' }, /^Device troubled: the connection broke: /, /\] Bad frame received/],
  ]) {
    behave(behaviour);
    const env = { ...process.env, ...variables };
    const { stdout, stderr } = spawnSync(process.execPath, ['-e', script(size)], { env, encoding: 'utf8', timeout: 60_000 });
    assert.match(stdout, problem);
    assert.match(stderr, errors);
  }
});
