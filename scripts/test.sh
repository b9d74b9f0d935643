#!/usr/bin/env bash
# Builds everything as released, under AddressSanitizer with UBSan and under ThreadSanitizer, and runs all tests.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."
scripts/setup.sh

configurations=(release asan tsan)
for configuration in "${configurations[@]}"; do
  cmake --preset "$configuration" >/dev/null
  cmake --build "build/$configuration"
done
# One CTest run over the three builds, so that one summary speaks for all.
printf 'subdirs(%s)\n' "${configurations[*]}" >build/CTestTestfile.cmake
ctest --test-dir build --parallel "$(nproc)" --output-on-failure --no-tests=error
