#!/bin/sh
# Writes the sample files beside it anew. Needs LibreOffice Writer, python3-uno and ffmpeg.
set -e
cd "$(dirname "$0")"
ffmpeg -loglevel error -y -f lavfi -i testsrc=size=64x36:rate=5 -t 1 -c:v libvpx film.webm
/usr/bin/python3 lock.py "$PWD/locked.docx"
