import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Hundreds of clips would keep the machine busy for minutes, so the stand-ins copy one. */
export function drawClipsOnce(folder: string) {
  const clip = join(folder, 'clip.mp4');
  const source = ['-f', 'lavfi', '-i', 'color=teal:size=64x64:duration=1'];
  execFileSync('ffmpeg', ['-v', 'error', ...source, clip]);
  const program = join(folder, 'copy-clip');
  const lines = ['#!/bin/sh', 'for file; do :; done', `exec cp '${clip}' "$file"`, ''];
  writeFileSync(program, lines.join('\n'), { mode: 0o755 });
  process.env.FFMPEG_PATH = program;
}
