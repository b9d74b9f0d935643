#!/usr/bin/env bash
# Installs what the build and the tests need, and the packages named as arguments. Does nothing when all is there.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

packages=(
  g++ cmake ninja-build ccache pkg-config
  libevent-dev libgflags-dev libfmt-dev libdouble-conversion-dev libfast-float-dev
  libboost1.74-dev libboost-context1.74-dev zlib1g-dev libzstd-dev libssl-dev libxxhash-dev
  libx264-dev make nasm xz-utils # for FFmpeg
  libprotozero-dev
  libgtest-dev libgmock-dev libbenchmark-dev
  ffmpeg protobuf-compiler libprotobuf-dev # tests and benchmarks only
  "$@"
)
missing=()
for package in "${packages[@]}"; do
  [ "$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing+=("$package")
done
if [ ${#missing[@]} -gt 0 ]; then
  if [ "$(id -u)" = 0 ]; then
    asRoot=()
  elif command -v sudo >/dev/null && sudo -n true 2>/dev/null; then
    asRoot=(sudo)
  else
    echo "These Debian packages are missing; install them as root: ${missing[*]}" >&2
    exit 1
  fi
  "${asRoot[@]}" apt-get update -q
  "${asRoot[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -q --no-install-recommends "${missing[@]}"
fi

scripts/ffmpeg.sh

# npm ci writes this stamp's folder; an unchanged lock file needs no second run.
if ! cmp -s package-lock.json node_modules/.installed-lock; then
  npm ci --no-audit --no-fund
  cp package-lock.json node_modules/.installed-lock
fi
