#!/usr/bin/env bash
# Builds the add-on and runs the example on it.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."
scripts/setup.sh >&2
cmake --preset release >/dev/null
cmake --build build/release --target Native >&2
exec node example/mirror.js "$@"
