#!/usr/bin/env node
'use strict';
// Mirrors a device's screen in the terminal: beside it stands what it showed two seconds ago, beneath it the newest
// counters. Without a terminal: a line a second.
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { parseArgs } = require('node:util');

const root = path.join(__dirname, '..');
const native = require(process.env.NATIVE_ADDON ?? path.join(root, 'build/release/native/Native.node'));

const use = `npm start                                                  a device that is simulated on this machine
npm start -- --adb ADB --service BINARY --serial SERIAL    a real one
npm start -- --seconds 10                                  ends by itself`;

function readOptions() {
  const type = 'string';
  try {
    const { values } = parseArgs({ options: { adb: { type }, service: { type }, serial: { type }, seconds: { type } } });
    if (!(Number(values.seconds ?? 1) > 0)) throw new Error();
    return values;
  } catch {
    console.error(use);
    process.exit(2);
  }
}

const options = readOptions();
const missing = ['adb', 'service', 'serial'].filter((name) => !options[name]);
if (missing.length === 3) {
  // The stand-in for adb keeps its devices' state in a folder. They end with it.
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'corvane-device-'));
  process.env.DEVICE_FOLDER = folder;
  process.on('exit', () => fs.rmSync(folder, { recursive: true, maxRetries: 10 }));
  options.adb = path.join(root, 'tests/device/adb');
  options.service = __filename; // any file will do
  options.serial = 'simulated';
} else if (missing.length > 0) {
  console.error(`A real device also needs --${missing.join(' and --')}.`);
  process.exit(2);
}

// What the device is asked to record: the counters that its programs write, with whole times, ten times a second.
// buffers { size_kb: 4096 } flush_period_ms: 100
// data_sources { config { name: "track_event" track_event_config { disable_incremental_timestamps: true } } }
const traceConfig = Buffer.from('0a0308802012140a120a0b747261636b5f6576656e748a070228016864', 'hex');

const size = { width: 720, height: 1280 };
native.initialize(options.adb, options.service);
native.setVideoConfig(size.width, size.height, 4_000_000, 5); // bits a second, seconds kept for snapshots
native.setMetricsTraceConfig(traceConfig);
native.setAdbDevice(options.serial);

const terminal = process.stdout.isTTY;
const linesBelow = 4;
const counters = new Map();
let news = 'Connecting';
let pictures = 0;
let previous = Buffer.alloc(90 * 160 * 4);
let earlier; // the last picture of a snapshot
let now; // the time of the newest sample, in seconds on the device's clock

// What happened to the connection, and the newest value of each counter.
function readLines() {
  const tell = (line) => {
    news = line;
    if (!terminal) console.log(line);
  };
  native.processLogInfo(tell);
  native.processLogError(tell);
  // At most one sample of each counter in 100 ms.
  native.processMetrics(100, (time, track, process, value) => {
    now = time;
    counters.set(process ? `${process} ${track}` : track, `${value} at ${time.toFixed(2)} s`);
  });
  return [news, ...[...counters].map(([name, value]) => `${name}: ${value}`)];
}

// A picture as large as it fits.
function fetchPicture(fetch, maxWidth, maxHeight) {
  const scale = Math.min(maxWidth / size.width, maxHeight / size.height);
  const width = Math.max(1, Math.round(size.width * scale));
  const height = Math.max(1, Math.round(size.height * scale));
  const pixels = Buffer.alloc(width * height * 4); // red, green, blue and opacity; all 0 while there is no picture
  fetch(pixels, width, height);
  return { pixels, width, height };
}

function countPictures() {
  const { pixels } = fetchPicture(native.fetchVideoFrame, 90, 160);
  if (!pixels.equals(previous)) pictures++;
  previous = pixels;
}

// A snapshot holds the seconds that were recorded when it was set first. Setting it again chooses another time in them;
// newer ones need a new snapshot.
function lookBack() {
  native.clearVideoSnapshot();
  if (now) native.setVideoSnapshot(now - 2);
}

// Two pixels a character: the upper half block's colour, and its background.
function toText({ pixels, width, height }) {
  const colour = (x, y) => {
    const at = (y * width + x) * 4;
    return `${pixels[at]};${pixels[at + 1]};${pixels[at + 2]}`;
  };
  const lines = [];
  for (let y = 0; y + 1 < height; y += 2) {
    let line = '';
    let last;
    for (let x = 0; x < width; x++) {
      const style = `\x1b[38;2;${colour(x, y)};48;2;${colour(x, y + 1)}m`;
      line += style === last ? '▀' : `${style}▀`;
      last = style;
    }
    lines.push(`${line}\x1b[0m`);
  }
  return lines;
}

function drawScreen() {
  const { columns, rows } = process.stdout;
  const space = [(columns - 1) / 2, Math.max(2, (rows - linesBelow) * 2)];
  const newest = fetchPicture(native.fetchVideoFrame, ...space);
  const snapshot = fetchPicture(native.fetchVideoSnapshotFrame, ...space);
  if (!earlier || snapshot.pixels.some(Boolean)) earlier = snapshot; // it takes a moment to be decoded
  const right = toText(earlier);
  const picture = toText(newest).map((line, i) => `${line} ${right[i] ?? ''}`);
  const below = readLines().map((line) => line.slice(0, columns));
  const text = [...picture, ...below.slice(0, linesBelow)].map((line) => `${line}\x1b[K`).join('\n');
  process.stdout.write(`\x1b[?25l\x1b[H${text}\x1b[J`); // hides the cursor, begins at the top, clears the rest
}

function printLine() {
  console.log([`${pictures} new pictures`, ...readLines().slice(1)].join(', '));
  pictures = 0;
}

const timers = terminal
  ? [setInterval(drawScreen, 1000 / 60), setInterval(lookBack, 1000)]
  : [setInterval(countPictures, 1000 / 60), setInterval(printLine, 1000)];

function end() {
  timers.forEach(clearInterval);
  native.clearAdbDevice();
}
// The signal may have cut a picture short: no colour, and the cursor, come back.
if (terminal) process.on('exit', () => process.stdout.write('\x1b[0m\x1b[?25h\n'));
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, end); // SIGHUP: the terminal is closed
process.stdout.on('error', (error) => {
  if (!['EPIPE', 'EIO'].includes(error.code)) throw error;
  end(); // nobody reads any more, or the terminal is closed
});
if (options.seconds) timers.push(setTimeout(end, Number(options.seconds) * 1000));
