'use strict';
// A trace stream as the device records it: counters "frames" of process "com.example.app" and "battery" of none.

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

module.exports = { descriptors, samples };
