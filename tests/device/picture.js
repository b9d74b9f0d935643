'use strict';
// The test picture: a band on top shows the frame's number in sixteen bits, white for one, highest bit left; below it
// stand a red, a green and a blue field.
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');

const frameRate = 60;

// The pictures as H.264, one buffer a frame. The stream can start over after its last frame.
function encode(width, height, frames = 600) {
  const file = path.join(os.tmpdir(), `corvane-picture-${width}x${height}-${frames}.h264`);
  if (!fs.existsSync(file)) {
    const draft = `${file}.${process.pid}`;
    const bit = 'mod(floor(N/pow(2\\,15-floor(X/4)))\\,2)*255';
    const field = (index) => `if(lt(Y\\,12)\\,${bit}\\,if(eq(floor(X*3/64)\\,${index})\\,255\\,0))`;
    execFileSync('ffmpeg', [
      '-loglevel', 'error', '-y',
      '-f', 'lavfi', '-i', `color=black:size=64x48:rate=${frameRate},format=gbrp,geq=r='${field(0)}':g='${field(1)}':b='${field(2)}'`,
      '-frames:v', String(frames), '-vf', `scale=${width}:${height}:flags=neighbor,format=yuv420p`,
      '-c:v', 'libx264', '-preset', 'veryfast', '-tune', 'zerolatency', '-g', '60', '-x264-params', 'aud=1:slices=1',
      '-f', 'h264', draft,
    ]);
    fs.renameSync(draft, file);
  }
  // Every frame begins with an access unit delimiter.
  const bytes = fs.readFileSync(file);
  const delimiter = Buffer.from([0, 0, 0, 1, 9]);
  const units = [];
  for (let at = 0; at < bytes.length; ) {
    const next = bytes.indexOf(delimiter, at + 1);
    const end = next < 0 ? bytes.length : next;
    units.push(bytes.subarray(at, end));
    at = end;
  }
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

module.exports = { encode, numberIn, frameRate };
