import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll } from 'vitest';

/** Replaces FFmpeg by a program that copies one clip, because drawing hundreds would take minutes. */
export function drawClipsOnce(folder: string) {
  const clip = join(folder, 'clip.mp4');
  const source = ['-f', 'lavfi', '-i', 'color=teal:size=64x64:duration=1'];
  execFileSync('ffmpeg', ['-v', 'error', ...source, clip]);
  const program = join(folder, 'copy-clip');
  const lines = ['#!/bin/sh', 'for file; do :; done', `exec cp '${clip}' "$file"`, ''];
  writeFileSync(program, lines.join('\n'), { mode: 0o755 });
  process.env.FFMPEG_PATH = program;
}

/** The same for all tests of a file. */
export function drawClipsOnceHere() {
  beforeAll(() => {
    const folder = mkdtempSync(join(tmpdir(), 'clips-'));
    drawClipsOnce(folder);
    return () => rmSync(folder, { recursive: true, force: true });
  });
}
