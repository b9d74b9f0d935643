'use strict';
// The test picture: a band on top shows the frame's number in sixteen bits, white for one, highest bit left; below it
// stand a red, a green and a blue field.
const { spawn } = require('node:child_process');

const frameRate = 60;
const frames = 600;

function draw(number, pixels) {
  for (let y = 0, at = 0; y < 48; y++) {
    for (let x = 0; x < 64; x++) {
      const bit = (number >> (15 - (x >> 2))) & 1;
      for (let colour = 0; colour < 3; colour++) {
        pixels[at++] = (y < 12 ? bit : Math.floor((x * 3) / 64) === colour) ? 255 : 0;
      }
    }
  }
}

// The frames as H.264, one buffer each, in an array that fills while it is used. The stream can start over after its
// last frame.
function encode(width, height) {
  const encoder = spawn('ffmpeg', [
    '-loglevel', 'error', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-s', '64x48', '-r', String(frameRate), '-i', '-',
    '-vf', `scale=${width}:${height}:flags=neighbor,format=yuv420p`,
    '-c:v', 'libx264', '-preset', 'veryfast', '-tune', 'zerolatency', '-g', '60', '-threads', '1',
    '-x264-params', 'aud=1:slices=1', '-flush_packets', '1', '-f', 'h264', '-',
  ], { stdio: ['pipe', 'pipe', 'ignore'] }); // prettier-ignore
  const raw = Buffer.alloc(frames * 64 * 48 * 3);
  for (let number = 0; number < frames; number++) draw(number, raw.subarray(number * 64 * 48 * 3));
  encoder.stdin.on('error', () => {});
  encoder.stdin.end(raw);

  // Every frame begins with an access unit delimiter.
  const delimiter = Buffer.from([0, 0, 0, 1, 9]);
  const units = [];
  let rest = Buffer.alloc(0);
  encoder.stdout.on('data', (data) => {
    rest = Buffer.concat([rest, data]);
    for (let end; (end = rest.indexOf(delimiter, 1)) > 0; rest = rest.subarray(end)) units.push(rest.subarray(0, end));
  });
  encoder.stdout.on('end', () => units.push(rest));
  return units;
}

// The number in a picture of the test frame drawn without bars into RGBA pixels.
function numberIn(pixels, width, height) {
  let number = 0;
  for (let bit = 0; bit < 16; bit++) {
    const x = Math.floor(((bit + 0.5) * width) / 16);
    number = number * 2 + (pixels[(Math.floor(height / 8) * width + x) * 4] > 127 ? 1 : 0);
  }
  return number;
}

module.exports = { encode, numberIn, frameRate, frames };
