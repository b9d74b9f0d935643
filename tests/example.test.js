'use strict';
const assert = require('node:assert');
const { spawn, spawnSync } = require('node:child_process');
const { once } = require('node:events');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { test } = require('node:test');

test('the example mirrors a simulated device, and takes it along however it is ended', async () => {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'example-'));
    try {
      const example = spawn(process.execPath, [path.join(__dirname, '../example/mirror.js')], {
        env: { ...process.env, TMPDIR: folder },
        stdio: ['ignore', 'pipe', 'inherit'],
      });
      let output = '';
      for await (const text of example.stdout) {
        output += text;
        if (example.killed || !/[1-9]\d* new pictures, .* frames: /.test(output)) continue;
        example.kill(signal);
        setTimeout(() => example.kill(signal), 1); // npm passes on what the terminal has sent already
      }
      if (example.exitCode === null && example.signalCode === null) await once(example, 'exit');
      // The second signal may come when all is done, and end the process.
      assert.deepStrictEqual([example.exitCode ?? 0, fs.readdirSync(folder)], [0, []]);
    } finally {
      fs.rmSync(folder, { recursive: true });
    }
  }
});

test('the example ends when nobody reads on', () => {
  const command = 'node "$0" | head -n 1; exit ${PIPESTATUS[0]}';
  const example = spawnSync('bash', ['-c', command, path.join(__dirname, '../example/mirror.js')]);
  assert.deepStrictEqual([example.status, String(example.stderr)], [0, '']);
});

test('the example tells how it is used', () => {
  const cases = [
    [['--seconds', 'ten'], /^npm start .*\n.*\n.*\n$/],
    [['--help'], /^npm start .*\n.*--adb ADB.*\n.*\n$/],
    [['--service', 'x', '--serial', 'y'], /^A real device also needs --adb\.\n$/],
  ];
  for (const [options, expected] of cases) {
    const { status, stderr } = spawnSync(process.execPath, [path.join(__dirname, '../example/mirror.js'), ...options]);
    assert.match(String(stderr), expected);
    assert.strictEqual(status, 2);
  }
});
