'use strict';
const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const { test } = require('node:test');

// Hosts export the symbols of the libraries inside them, and other versions of them behave differently: node of zlib,
// OpenSSL and, newer ones, zstd; Electron also of FFmpeg.
test('the add-on uses no library that is part of its host', () => {
  const addon = process.env.NATIVE_ADDON;
  const { stderr } = spawnSync(process.execPath, ['-e', 'require(process.env.NATIVE_ADDON)'], {
    env: { ...process.env, LD_DEBUG: 'bindings', LD_BIND_NOW: '1' },
    encoding: 'latin1',
    maxBuffer: 1 << 30,
  });
  const bindings = stderr.split('\n').filter((line) => line.includes(`binding file ${addon} [0] to `));
  const toNode = bindings.filter((line) => / to (\S*\/)?node \[0\]/.test(line));
  assert(toNode.some((line) => line.includes('`napi_')));
  // Variables of the C and C++ runtime live in the program itself.
  assert.deepStrictEqual(toNode.filter((line) => !/`napi_|\[(GLIBC|GLIBCXX|CXXABI)_/.test(line)), []);
  assert.deepStrictEqual(bindings.filter((line) => /\/lib(z|zstd|crypto|avcodec|avutil|swscale)\./.test(line)), []);
});
