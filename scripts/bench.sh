#!/usr/bin/env bash
# How fast the libraries and the add-on are against well-known alternatives, side by side on this machine. The ratio
# tells how many times as fast ours is; let nothing else run meanwhile. An argument names the jobs to run:
# bench.sh "read lock". Whether memory grows tells bench/memory.js.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."
scripts/setup.sh libboost-thread1.74-dev libgrpc++-dev protobuf-compiler-grpc nlohmann-json3-dev libgoogle-glog-dev >&2
cmake --preset release -B build/bench -DWITH_BENCHMARKS=ON >/dev/null
cmake --build build/bench --target benchmarks >&2
for program in core io rpc native; do
  "build/bench/bench/bench_$program" "$@"
done | sed -u '2,${/^job /d}'
