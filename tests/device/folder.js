'use strict';
// What the tests of the add-on share: a folder of simulated devices, gone after the test.
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { after } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'corvane-devices-'));
process.env.DEVICE_FOLDER = folder; // for adb
delete process.env.LD_PRELOAD; // a sanitizer, which is not for the device
// Devices still write into it; under another name they can't.
after(() => {
  fs.renameSync(folder, `${folder}.gone`);
  fs.rmSync(`${folder}.gone`, { recursive: true, maxRetries: 10 });
});

const read = (name) => {
  try {
    return fs.readFileSync(path.join(folder, name), 'utf8');
  } catch {
    return '';
  }
};

module.exports = {
  adb: path.join(__dirname, 'adb'),
  read,

  // What service.js tells about behaviour.json. Written at once, as it may be read at any moment.
  behave(behaviour) {
    fs.writeFileSync(path.join(folder, 'draft'), JSON.stringify(behaviour));
    fs.renameSync(path.join(folder, 'draft'), path.join(folder, 'behaviour.json'));
  },

  killService: (serial) => process.kill(Number(read(`${serial}.pid`)), 'SIGKILL'),

  // Waits for a condition, and returns what it gave.
  async until(condition) {
    for (const end = Date.now() + 120_000; ; await sleep(5)) {
      const result = condition();
      if (result) return result;
      assert(Date.now() < end, `not in time: ${condition}\n${read('errors.log')}`);
    }
  },
};
