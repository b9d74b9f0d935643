#!/usr/bin/env node
'use strict';
// Mirrors a device's screen in the terminal, with its newest counters beneath. Without a terminal: a line a second.
//
//   npm start                                    a device that is simulated on this machine
//   npm start -- --adb ADB --service BINARY --serial SERIAL     a real one
//   npm start -- --seconds 10                    ends by itself
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { parseArgs } = require('node:util');

const root = path.join(__dirname, '..');
const native = require(process.env.NATIVE_ADDON ?? path.join(root, 'build/release/native/Native.node'));

const { values: options } = parseArgs({
  options: {
    adb: { type: 'string' },
    service: { type: 'string' },
    serial: { type: 'string' },
    seconds: { type: 'string' },
  },
});

if (!options.adb) {
  // The stand-in for adb keeps its devices' state in a folder.
  process.env.DEVICE_FOLDER = fs.mkdtempSync(path.join(os.tmpdir(), 'corvane-device-'));
  options.adb = path.join(root, 'tests/device/adb');
  options.service = __filename; // any file will do
  options.serial = 'simulated';
}
if (!options.service || !options.serial) {
  console.error('With --adb, --service and --serial are needed too.');
  process.exit(2);
}

// What the device is asked to record: one buffer of 4 MB, and the counters that its programs write.
// (buffers { size_kb: 4096 } data_sources { config { name: "track_event" } })
const traceConfig = Buffer.concat([
  Buffer.from([0x0a, 0x03, 0x08, 0x80, 0x20, 0x12, 0x0f, 0x0a, 0x0d, 0x0a, 0x0b]),
  Buffer.from('track_event'),
]);

native.initialize(options.adb, options.service);
native.setVideoConfig(720, 1280, 4_000_000, 5); // width, height, bits a second, seconds kept for snapshots
native.setMetricsTraceConfig(traceConfig);
native.setAdbDevice(options.serial);

const terminal = process.stdout.isTTY;
const counters = new Map();
let pictures = 0;
let previous = Buffer.alloc(0);

// Two pixels a character: the upper half block's colour, and its background.
function draw(pixels, width, height) {
  const colour = (x, y) => {
    const at = (y * width + x) * 4;
    return `${pixels[at]};${pixels[at + 1]};${pixels[at + 2]}`;
  };
  const lines = [];
  for (let y = 0; y + 1 < height; y += 2) {
    let line = '';
    for (let x = 0; x < width; x++) line += `\x1b[38;2;${colour(x, y)}m\x1b[48;2;${colour(x, y + 1)}m▀`;
    lines.push(`${line}\x1b[0m`);
  }
  return lines;
}

function readCounters() {
  // At most one sample of each counter in 100 ms.
  native.processMetrics(100, (time, track, process, value) => {
    counters.set(process ? `${process} ${track}` : track, `${value} at ${time.toFixed(2)} s`);
  });
  return [...counters].map(([name, value]) => `${name}: ${value}`);
}

function showFrame() {
  const width = terminal ? Math.min(process.stdout.columns, 120) : 90;
  const height = terminal ? Math.max(2, (process.stdout.rows - 4) * 2) : 160;
  const pixels = Buffer.alloc(width * height * 4);
  native.fetchVideoFrame(pixels, width, height);
  if (!pixels.equals(previous)) pictures++;
  previous = pixels;
  if (!terminal) return;
  const text = [...draw(pixels, width, height), ...readCounters().slice(0, 3)];
  process.stdout.write(`\x1b[H${text.map((line) => `${line}\x1b[K`).join('\n')}\x1b[J`);
}

const timers = [setInterval(showFrame, 1000 / 60)];
if (!terminal) {
  timers.push(
    setInterval(() => {
      console.log([`${pictures} new pictures`, ...readCounters()].join(', '));
      pictures = 0;
    }, 1000),
  );
}

function end() {
  timers.forEach(clearInterval);
  if (terminal) process.stdout.write('\x1b[0m\n');
  native.clearAdbDevice();
}
process.on('SIGINT', end);
if (options.seconds) setTimeout(end, Number(options.seconds) * 1000);
