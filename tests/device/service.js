'use strict';
// The device's service. Started by the stand-in for adb as: service.js FOLDER SERIAL
// FOLDER/behaviour.json says how it misbehaves; it is read again for every connection and stream:
//   silentHeartbeat: true     heartbeats get no answer
//   garbage: true             what connections bring is no frames
//   dropAfter: ms             connections break after that time
//   endStreamAfter: n         streams end after n elements
//   badElementAt: n           the n-th element can't be decoded
//   haltAt: n                 no frame comes from the n-th on
//   resizeAt: [n, w, h]       the picture has another size from the n-th frame on, and counts from 0 again
// FOLDER/calls.log tells the calls that came, errors.log what was wrong with them. The service ends with the folder.
const fs = require('node:fs');
const net = require('node:net');
const path = require('node:path');
const { Connection } = require('./connection');
const picture = require('./picture');
const trace = require('./trace');

const [, , folder, serial] = process.argv;
const file = (name) => path.join(folder, name);
const behaviour = () => {
  try {
    return JSON.parse(fs.readFileSync(file('behaviour.json')));
  } catch {
    return {};
  }
};
const log = (name, line) => fs.appendFileSync(file(name), `${line}\n`);

// The device's clock, in nanoseconds: pictures and samples have their times from it.
const clock = process.hrtime.bigint;

const largestRecord = 32256;
const videos = new Map(); // by size

function encoded(width, height) {
  const size = `${width}x${height}`;
  if (!videos.has(size)) videos.set(size, picture.encode(width, height));
  return videos.get(size);
}

function streamVideo(fields, stream) {
  const options = behaviour();
  const [width, height] = [Number(fields.get(1)), Number(fields.get(2))];
  let video = encoded(width, height);
  let first = 0; // the frame that the video began with
  let sent = 0;
  let start;
  const timer = setInterval(() => {
    if (!start && video.length) {
      start = clock();
      log('calls.log', `${serial} subscribeToVideo ${width} ${height} ${fields.get(3)}, first frame at ${start}`);
    }
    // As many frames as are due: timers come late on a busy machine.
    const due = start && ((clock() - start) * BigInt(picture.frameRate)) / 1_000_000_000n;
    while (stream.open && sent <= due) {
      if (sent === options.haltAt) return;
      if (sent === options.endStreamAfter) return stream.end();
      if (options.resizeAt?.[0] === sent) {
        video = encoded(...options.resizeAt.slice(1));
        first = sent;
      }
      const unit = video[(sent - first) % picture.frames];
      if (!unit) return; // not encoded yet
      const time = start + (BigInt(sent) * 1_000_000_000n) / BigInt(picture.frameRate);
      if (sent === options.badElementAt) stream.sendGarbage();
      for (let at = 0; at < unit.length; at += largestRecord) {
        stream.send([0, 'struct', [[1, 'i64', time], [2, 'binary', unit.subarray(at, at + largestRecord)]]]);
      }
      sent++;
    }
    if (!stream.open) clearInterval(timer);
  }, 4);
}

function streamTrace(fields, stream) {
  const options = behaviour();
  log('calls.log', `${serial} subscribeToTrace ${fields.get(1)}`);
  if (!trace.showsCounters(fields.get(1))) return;
  stream.send([0, 'binary', trace.descriptors]);
  const start = clock();
  let index = 1;
  const timer = setInterval(() => {
    for (let time; stream.open && (time = start + BigInt(index) * 10_000_000n) <= clock(); index++) {
      if (index === options.endStreamAfter) return stream.end();
      stream.send([0, 'binary', trace.samples(index, time)]);
    }
    if (!stream.open) clearInterval(timer);
  }, 10);
}

function accept(socket) {
  const { dropAfter, garbage } = behaviour();
  if (garbage) socket.write(Buffer.alloc(100));
  if (dropAfter) setTimeout(() => socket.destroy(), dropAfter);
  new Connection(
    socket,
    {
      heartbeat: (fields, answer) => {
        log('calls.log', `${serial} heartbeat`);
        if (!behaviour().silentHeartbeat) answer();
      },
      subscribeToTrace: (fields, answer, stream) => {
        answer();
        streamTrace(fields, stream);
      },
      subscribeToVideo: (fields, answer, stream) => {
        answer();
        streamVideo(fields, stream);
      },
    },
    (error) => log('errors.log', error.stack),
  );
}

// The stand-in for adb asks here for a local port to be forwarded.
const control = file(`${serial}.socket`);
fs.rmSync(control, { force: true });
net
  .createServer((socket) => {
    socket.on('error', () => {});
    socket.on('data', (port) => {
      const server = net.createServer(accept);
      server.on('error', () => socket.end('failed'));
      server.listen(Number(port), '127.0.0.1', () => socket.end('ok'));
    });
  })
  .listen(control, () => {
    const device = net.createServer(accept).listen(0, '127.0.0.1', () => {
      fs.writeFileSync(file(`${serial}.pid`), String(process.pid));
      process.stdout.write(`${device.address().port}\n`);
    });
  });
setInterval(() => fs.existsSync(folder) || process.exit(), 500);
