#!/usr/bin/env bash
# Builds what the add-on needs of FFmpeg into build/ffmpeg, from Debian's source package. Does nothing when it is there.
# Applications such as Electron bring an FFmpeg of their own: only a static copy keeps the add-on off that.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."
target=$PWD/build/ffmpeg
[ -d "$target" ] && exit

mkdir -p build
work=$(mktemp -d "$target.XXXXXX")
trap 'rm -r "$work"' EXIT
mkdir -p "$work"/{sources,lists/partial}
for file in /etc/apt/sources.list /etc/apt/sources.list.d/*; do
  [ -f "$file" ] && sed 's/^deb\s/deb-src /; s/^Types:.*/Types: deb-src/' "$file" >"$work/sources/${file##*/}"
done
cd "$work"
apt=(apt-get -q -o APT::Sandbox::User=root # whose folder this is
     -o Dir::Etc::SourceList=/dev/null -o Dir::Etc::SourceParts="$work/sources" -o Dir::State::Lists="$work/lists")
"${apt[@]}" update || true # other repositories than Debian's may have no sources
# The version that is installed: a newer suite's may lack what is used here.
"${apt[@]}" source --download-only "ffmpeg=$(dpkg-query -W -f '${source:Version}' ffmpeg)" ||
  "${apt[@]}" source --download-only ffmpeg
tar -xf ffmpeg_*.orig.tar.xz --strip-components=1
./configure --prefix="$work/installed" --disable-everything --disable-autodetect --disable-programs --disable-doc \
  --disable-avdevice --disable-avformat --disable-avfilter --disable-postproc --disable-swresample --disable-network \
  --enable-pic --enable-gpl --enable-libx264 --enable-decoder=h264 --enable-parser=h264 --enable-encoder=libx264 \
  --extra-cflags=-w
make -j"$(nproc)" install >/dev/null
mv -T "$work/installed" "$target" || [ -d "$target" ] # another build was quicker
