'use strict';
const assert = require('node:assert');
const { test } = require('node:test');
const { adb, behave, read, until } = require('./device/folder');
const native = require(process.env.NATIVE_ADDON);

test('a device that no longer answers is connected anew', async () => {
  const starts = () => read('commands.log').split('\n').filter((line) => line === 'hung start').length;
  const connected = () => {
    let lines = 0;
    native.processLogInfo(() => lines++);
    return lines;
  };
  native.initialize(adb, __filename);
  native.setAdbDevice('hung');
  await until(connected);
  behave({ silentHeartbeat: true });
  await until(() => starts() === 2);
  behave({});
  await until(connected);
  const problems = [];
  native.processLogError((line) => problems.push(line));
  assert.match(problems[0], /^Device hung: the connection broke: .*Timed Out/i);
});
