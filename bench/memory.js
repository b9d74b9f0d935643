#!/usr/bin/env node
'use strict';
// Whether memory grows while the screen is mirrored: what the process holds after a minute of 1080p and at the end.
//
//   node bench/memory.js [minutes, 10 by default]
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { setTimeout: sleep } = require('node:timers/promises');

const root = path.join(__dirname, '..');
const native = require(process.env.NATIVE_ADDON ?? path.join(root, 'build/release/native/Native.node'));
const minutes = Number(process.argv[2] ?? 10);
if (!(minutes > 1)) {
  console.error('The number of minutes must be above 1.');
  process.exit(2);
}

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'corvane-memory-'));
process.env.DEVICE_FOLDER = folder; // for adb; the simulated device ends with it
process.on('exit', () => fs.rmSync(folder, { recursive: true, maxRetries: 10 }));

native.initialize(path.join(root, 'tests/device/adb'), __filename); // any file will do as the service
native.setVideoConfig(1920, 1080, 8_000_000, 5);
native.setMetricsTraceConfig(Buffer.alloc(1));
native.setAdbDevice('simulated');

const pixels = Buffer.alloc(960 * 540 * 4);
const previous = Buffer.alloc(pixels.length);
let pictures = 0;
let samples = 0;

async function streamUntil(time) {
  while (performance.now() < time) {
    native.fetchVideoFrame(pixels, 960, 540);
    if (!pixels.equals(previous)) {
      pictures++;
      pixels.copy(previous);
    }
    native.processMetrics(0, () => samples++);
    native.processLogInfo(() => {});
    native.processLogError((line) => console.error(line));
    await sleep(1000 / 60);
  }
  const megabytes = process.memoryUsage.rss() / 2 ** 20;
  const after = `after ${(time / 60_000).toFixed(1)} minutes`;
  console.log(`${after}: ${megabytes.toFixed(1)} MB; ${pictures} pictures and ${samples} samples came`);
  return megabytes;
}

(async () => {
  const early = await streamUntil(60_000);
  const late = await streamUntil(minutes * 60_000);
  console.log(`growth: ${((late / early - 1) * 100).toFixed(1)} %`);
  native.clearAdbDevice();
})();
