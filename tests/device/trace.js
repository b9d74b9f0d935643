'use strict';
// A trace stream as the device records it: counters "frames" of process "com.example.app" and "battery" of none.
const { Reader } = require('./compact');

function varint(value) {
  const bytes = [];
  for (value = BigInt.asUintN(64, BigInt(value)); value >= 0x80n; value >>= 7n) bytes.push(Number(value & 0x7fn) | 0x80);
  bytes.push(Number(value));
  return Buffer.from(bytes);
}

const number = (id, value) => Buffer.concat([varint(id << 3), varint(value)]);
const bytes = (id, ...parts) => {
  const value = Buffer.concat(parts.map((part) => Buffer.from(part)));
  return Buffer.concat([varint((id << 3) | 2), varint(value.length), value]);
};
const double = (id, value) => {
  const buffer = Buffer.alloc(8);
  buffer.writeDoubleLE(value);
  return Buffer.concat([varint((id << 3) | 1), buffer]);
};
const packet = (...fields) => bytes(1, ...fields);

const descriptors = Buffer.concat([
  packet(bytes(60, number(1, 10), bytes(3, number(1, 1234), bytes(6, 'com.example.app')))),
  packet(bytes(60, number(1, 11), number(5, 10), bytes(2, 'frames'), bytes(8))),
  packet(bytes(60, number(1, 12), bytes(10, 'battery'), bytes(8))),
]);

// Sample number `index` of both counters.
function samples(index, nanoseconds) {
  const time = number(8, nanoseconds);
  return Buffer.concat([
    packet(time, bytes(11, number(9, 4), number(11, 11), number(30, index))),
    packet(time, bytes(11, number(9, 4), number(11, 12), double(44, index / 2))),
  ]);
}

// The values of one field of a message; numbers are BigInt.
function valuesOf(message, field) {
  const reader = new Reader(message);
  const values = [];
  while (reader.at < message.length) {
    const key = reader.varint();
    const type = Number(key & 7n);
    let value;
    if (type === 0) value = reader.varint();
    else if (type === 2) value = reader.binary();
    else reader.at += type === 1 ? 8 : 4;
    if (key >> 3n === BigInt(field)) values.push(value);
  }
  return values;
}

// Whether a device shows counters under this configuration. Programs write times as differences, which aren't read, and
// keep what they recorded to themselves, unless it says otherwise. Bytes that don't name these programs' events will do.
function showsCounters(config) {
  if (!config.includes('track_event')) return true;
  try {
    const sources = valuesOf(config, 2).flatMap((source) => valuesOf(source, 1));
    const events = sources.filter((source) => String(valuesOf(source, 1)) === 'track_event');
    const options = events.flatMap((source) => valuesOf(source, 113));
    return options.some((option) => Number(valuesOf(option, 5))) && valuesOf(config, 13).some(Number);
  } catch {
    return false;
  }
}

module.exports = { descriptors, samples, showsCounters };
