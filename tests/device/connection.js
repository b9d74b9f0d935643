'use strict';
// One connection as its server sees it: frames in, frames out.
const { Reader, struct } = require('./compact');

const types = { SETUP: 1, KEEPALIVE: 3, REQUEST_RESPONSE: 4, REQUEST_FNF: 5, REQUEST_STREAM: 6, REQUEST_N: 8, CANCEL: 9, PAYLOAD: 10, ERROR: 11, METADATA_PUSH: 12 };
const flags = { next: 0x20, complete: 0x40, metadata: 0x100 };
const reply = [7, 'struct', [[1, 'struct', []]]]; // payloadMetadata: responseMetadata

class Stream {
  constructor(connection, id, credits) {
    Object.assign(this, { connection, id, credits, open: true, queue: [] });
  }

  // Waits in line while the client allows no more elements.
  send(value) {
    if (!this.open) return;
    this.queue.push(struct(value));
    this.flush();
  }

  flush() {
    while (this.open && this.credits > 0 && this.queue.length) {
      this.credits--;
      // StreamPayloadMetadata: payloadMetadata is its third field.
      this.connection.payload(this.id, flags.next, struct([3, 'struct', [[1, 'struct', []]]]), this.queue.shift());
    }
  }

  // Bytes that are no element.
  sendGarbage() {
    this.credits--;
    this.connection.payload(this.id, flags.next, struct([3, 'struct', [[1, 'struct', []]]]), Buffer.from([0x08, 0xff]));
  }

  end() {
    if (!this.open) return;
    this.open = false;
    this.connection.payload(this.id, flags.complete, Buffer.alloc(0), Buffer.alloc(0));
    this.connection.streams.delete(this.id);
  }
}

class Connection {
  // calls: name -> function (arguments, answer, stream). Calling answer() answers the request; the stream is null for one
  // that asks for none. fail is told what the client did wrong.
  constructor(socket, calls, fail) {
    Object.assign(this, { socket, calls, streams: new Map(), received: Buffer.alloc(0), ready: false });
    socket.setNoDelay(true);
    socket.on('error', () => {});
    socket.on('close', () => this.closed());
    socket.on('data', (data) => {
      try {
        this.received = Buffer.concat([this.received, data]);
        while (this.received.length >= 3 && this.received.length >= 3 + this.received.readUIntBE(0, 3)) {
          const end = 3 + this.received.readUIntBE(0, 3);
          this.frame(this.received.subarray(3, end));
          this.received = this.received.subarray(end);
        }
      } catch (error) {
        fail(error);
        socket.destroy();
      }
    });
  }

  closed() {
    for (const stream of this.streams.values()) stream.open = false;
    this.streams.clear();
  }

  frame(frame) {
    const id = frame.readUInt32BE(0);
    const type = frame.readUInt16BE(4) >> 10;
    const bits = frame.readUInt16BE(4) & 0x3ff;
    if (bits & 0x1f) throw new Error(`reserved flags in a frame of type ${type}`);
    if (this.ready !== (type !== types.SETUP)) throw new Error(`frame type ${type} at the wrong time`);
    switch (type) {
      case types.SETUP:
        return this.setup(id, bits, frame);
      case types.REQUEST_RESPONSE:
        return this.request(id, 0, ...this.split(bits, frame.subarray(6)));
      case types.REQUEST_STREAM:
        return this.request(id, frame.readInt32BE(6), ...this.split(bits, frame.subarray(10)));
      case types.REQUEST_N: {
        const stream = this.streams.get(id);
        if (frame.readInt32BE(6) <= 0) throw new Error('a client asked for no elements');
        if (stream) stream.credits += frame.readInt32BE(6);
        return stream?.flush();
      }
      case types.CANCEL: {
        const stream = this.streams.get(id);
        if (stream) stream.open = false;
        return this.streams.delete(id);
      }
      default:
        throw new Error(`frame of type ${type} on stream ${id}`);
    }
  }

  split(bits, rest) {
    if (!(bits & flags.metadata)) throw new Error('a request without metadata');
    const length = rest.readUIntBE(0, 3);
    return [rest.subarray(3, 3 + length), rest.subarray(3 + length)];
  }

  setup(id, bits, frame) {
    if (id !== 0 || frame.readUInt32BE(6) !== 0x00010000) throw new Error('wrong set-up header');
    let at = 18;
    const text = () => frame.toString('latin1', at + 1, (at += 1 + frame[at]));
    const mime = [text(), text()];
    if (mime[0] !== 'application/x-rocket-metadata+compact' || mime[1] !== 'application/x-rocket-payload') {
      throw new Error(`wrong MIME types ${mime}`);
    }
    const [metadata, data] = this.split(bits, frame.subarray(at));
    if (metadata.readUInt32BE(0) !== 0xf09f9a80 || data.length) throw new Error('wrong protocol key');
    this.setupMetadata = new Reader(metadata.subarray(4)).struct();
    this.ready = true;
    // ServerPushMetadata: setupResponse {version, zstdSupported}
    this.write(0, types.METADATA_PUSH, flags.metadata, struct([1, 'struct', [[1, 'i32', 10], [2, 'bool', true]]]));
  }

  request(id, credits, metadata, data) {
    if (id % 2 !== 1) throw new Error(`stream id ${id} is not a client's`);
    const fields = new Reader(metadata).struct();
    if (fields.get(1) !== 2n) throw new Error('the request is not in the compact protocol');
    const name = fields.get(2).toString();
    const call = this.calls[name];
    if (!call) throw new Error(`unknown call ${name}`);
    if (fields.get(5) !== 60000n) throw new Error(`${name} came with a time-out of ${fields.get(5)} ms`);
    const kind = credits ? 4n : 0n;
    if (fields.get(3) !== kind) throw new Error(`${name} came as request kind ${fields.get(3)}`);
    let stream = null;
    if (credits) {
      stream = new Stream(this, id, credits - 1); // the first response took one
      this.streams.set(id, stream);
    }
    const answer = () =>
      this.payload(id, credits ? flags.next : flags.next | flags.complete, struct(reply), struct());
    call(new Reader(data).struct(), answer, stream);
  }

  payload(id, bits, metadata, data) {
    const length = Buffer.alloc(metadata.length ? 3 : 0);
    if (metadata.length) length.writeUIntBE(metadata.length, 0, 3);
    this.write(id, types.PAYLOAD, metadata.length ? bits | flags.metadata : bits, length, metadata, data);
  }

  write(id, type, bits, ...parts) {
    const head = Buffer.alloc(9);
    head.writeUIntBE(6 + parts.reduce((sum, part) => sum + part.length, 0), 0, 3);
    head.writeUInt32BE(id, 3);
    head.writeUInt16BE((type << 10) | bits, 7);
    this.socket.write(Buffer.concat([head, ...parts]));
  }
}

module.exports = { Connection };
