import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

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
