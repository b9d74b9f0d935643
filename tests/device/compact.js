'use strict';
// The compact encoding of records. A record is a Map from field id to value; integers are BigInt when read.

const kinds = { true: 1, false: 2, byte: 3, i16: 4, i32: 5, i64: 6, double: 7, binary: 8, list: 9, set: 10, map: 11, struct: 12 };

class Reader {
  constructor(buffer) {
    this.buffer = buffer;
    this.at = 0;
  }

  byte() {
    if (this.at >= this.buffer.length) throw new Error('record ends too early');
    return this.buffer[this.at++];
  }

  varint() {
    let value = 0n;
    for (let shift = 0n; ; shift += 7n) {
      const byte = this.byte();
      value |= BigInt(byte & 0x7f) << shift;
      if (byte < 0x80) return value;
      if (shift > 63n) throw new Error('varint is too long');
    }
  }

  integer() {
    const value = this.varint();
    return (value >> 1n) ^ -(value & 1n);
  }

  binary() {
    const length = Number(this.varint());
    if (this.at + length > this.buffer.length) throw new Error('binary value ends too early');
    this.at += length;
    return this.buffer.subarray(this.at - length, this.at);
  }

  value(kind) {
    switch (kind) {
      case kinds.byte:
        return BigInt(this.byte());
      case kinds.i16:
      case kinds.i32:
      case kinds.i64:
        return this.integer();
      case kinds.double:
        this.at += 8;
        return this.buffer.readDoubleBE(this.at - 8);
      case kinds.binary:
        return this.binary();
      case kinds.struct:
        return this.struct();
      case kinds.list:
      case kinds.set: {
        const head = this.byte();
        const size = head >> 4 === 15 ? Number(this.varint()) : head >> 4;
        return Array.from({ length: size }, () => this.element(head & 15));
      }
      case kinds.map: {
        const size = Number(this.varint());
        const types = size ? this.byte() : 0;
        return new Map(Array.from({ length: size }, () => [String(this.element(types >> 4)), this.element(types & 15)]));
      }
      default:
        throw new Error(`unknown kind ${kind}`);
    }
  }

  element(kind) {
    return kind <= 2 ? this.byte() === 1 : this.value(kind);
  }

  struct() {
    const fields = new Map();
    for (let last = 0; ; ) {
      const head = this.byte();
      if (head === 0) return fields;
      last = head >> 4 ? last + (head >> 4) : Number(this.integer());
      const kind = head & 15;
      fields.set(last, kind <= 2 ? kind === kinds.true : this.value(kind));
    }
  }
}

function varint(value) {
  const bytes = [];
  for (value = BigInt.asUintN(64, BigInt(value)); value >= 0x80n; value >>= 7n) bytes.push(Number(value & 0x7fn) | 0x80);
  bytes.push(Number(value));
  return Buffer.from(bytes);
}

const zigzag = (value) => varint((BigInt(value) << 1n) ^ (BigInt(value) >> 63n));

const writers = {
  i16: zigzag,
  i32: zigzag,
  i64: zigzag,
  binary: (value) => Buffer.concat([varint(Buffer.byteLength(value)), Buffer.from(value)]),
  struct: (value) => struct(...value),
};

// Fields are [id, kind, value], in the order of their ids; a nested record's value is the list of its fields.
function struct(...fields) {
  const parts = [];
  let last = 0;
  for (const [id, kind, value] of fields) {
    const code = kinds[kind === 'bool' ? String(value) : kind];
    const delta = id - last;
    if (delta > 0 && delta < 16) {
      parts.push(Buffer.from([(delta << 4) | code]));
    } else {
      parts.push(Buffer.from([code]), zigzag(id));
    }
    if (kind !== 'bool') parts.push(writers[kind](value));
    last = id;
  }
  parts.push(Buffer.from([0]));
  return Buffer.concat(parts);
}

module.exports = { Reader, struct };
