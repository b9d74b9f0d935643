'use strict';
const assert = require('node:assert');
const { beforeEach, test } = require('node:test');
const { adb, behave, read, until } = require('./device/folder');
const { numberIn, frameRate } = require('./device/picture');
const native = require(process.env.NATIVE_ADDON);

function fetch(width, height, draw = native.fetchVideoFrame) {
  const pixels = Buffer.alloc(width * height * 4, 7);
  draw(pixels, width, height);
  return pixels;
}
// Null while there is no picture.
function number(width, height, draw) {
  const pixels = fetch(width, height, draw);
  return pixels[3] ? numberIn(pixels, width, height) : null;
}

native.initialize(adb, __filename);
beforeEach(() => native.clearAdbDevice());

test('the newest picture is shown at once, in colour and centred', async () => {
  behave({ haltAt: 50 });
  native.setVideoConfig(320, 240, 1_000_000, 5);
  native.setAdbDevice('halting');
  let last = 0;
  await until(() => {
    const shown = number(320, 240) ?? 0;
    assert(shown >= last, `${shown} after ${last}`);
    last = shown;
    return shown === 49;
  });

  for (const [width, height, shownWidth, shownHeight] of [
    [320, 240, 320, 240],
    [400, 240, 320, 240],
    [320, 300, 320, 240],
    [57, 30, 40, 30],
  ]) {
    const pixels = fetch(width, height);
    const at = (x, y) => [...pixels.subarray((y * width + x) * 4).subarray(0, 4)];
    const left = Math.floor((width - shownWidth) / 2);
    const top = Math.floor((height - shownHeight) / 2);
    const opaque = pixels.filter((value, i) => i % 4 === 3 && value === 255).length;
    assert.strictEqual(opaque, shownWidth * shownHeight);
    for (let y = 0; y < height; y++) {
      for (let x = 0; x < width; x++) {
        const inside = x >= left && x < left + shownWidth && y >= top && y < top + shownHeight;
        if (!inside) assert.deepStrictEqual(at(x, y), [0, 0, 0, 0], `${x}, ${y} of ${width} x ${height}`);
      }
    }
    for (let field = 0; field < 3; field++) {
      const colour = at(left + Math.floor(((2 * field + 1) * shownWidth) / 6), Math.floor(height / 2));
      const expected = [0, 1, 2, 3].map((i) => (i === field || i === 3 ? 255 : 0));
      assert(colour.every((value, i) => Math.abs(value - expected[i]) < 12), `${colour} in place of ${expected}`);
    }
  }
});

test('a snapshot shows the picture of the time asked for', async () => {
  behave({ haltAt: 90 });
  native.setVideoConfig(320, 240, 1_000_000, 5);
  native.setAdbDevice('recorded');
  await until(() => number(320, 240) === 89);
  const start = Number(/recorded subscribeToVideo .* at (\d+)/.exec(read('calls.log'))[1]) / 1e9;
  const shownAt = (time) => {
    native.setVideoSnapshot(time);
    return until(() => {
      const shown = number(320, 240, native.fetchVideoSnapshotFrame);
      return shown === null ? null : { shown };
    }).then(({ shown }) => shown);
  };

  // The recording may be some pictures behind.
  while ((await shownAt(start + 1000)) !== 89) native.clearVideoSnapshot();
  // On a busy machine, pictures are left out of the recording.
  const recorded = [89];
  while (recorded[0] > 20) {
    const before = await shownAt(start + recorded[0] / frameRate - 0.001);
    assert(before < recorded[0], `${before} before ${recorded[0]}`);
    recorded.unshift(before);
  }
  for (const asked of [89, 20, 21, 70, 59]) {
    const expected = recorded.findLast((picture) => picture <= asked);
    assert.strictEqual(await shownAt(start + (asked + 0.5) / frameRate), expected);
    assert.strictEqual(await shownAt(start + expected / frameRate + 0.001), expected);
  }

  // It stays when the device goes.
  native.clearAdbDevice();
  assert.strictEqual(await shownAt(start + 1000), 89);
  native.clearVideoSnapshot();
  assert.strictEqual(number(320, 240, native.fetchVideoSnapshotFrame), null);
});

test('the picture may turn', async () => {
  behave({ resizeAt: [20, 240, 320], haltAt: 40 });
  native.setVideoConfig(320, 240, 1_000_000, 5);
  native.setAdbDevice('turning');
  await until(() => number(240, 320) === 19);
});
