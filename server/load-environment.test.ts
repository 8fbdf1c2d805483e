/*
 * Starts a Node process that draws 200 pictures with sharp while a timer keeps adding environment
 * variables, and expects it to reach its last line. It is a process of its own because a crash
 * would otherwise end the test runner too.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';

test('a key can be saved while pictures are worked on', () => {
  const script = `
    import '${import.meta.dirname}/load-environment.ts';
    import sharp from 'sharp';
    const picture = sharp({ create: { width: 8, height: 8, channels: 3, background: 'teal' } });
    const works = Array.from({ length: 200 }, () => picture.clone().resize(4).png().toBuffer());
    const saving = setInterval(() => {
      for (let key = 0; key < 500; key++) process.env['KEY_' + Math.random()] = 'saved';
    });
    await Promise.all(works);
    clearInterval(saving);
    console.log('drawn');
  `;
  // Throws if the process ends by a signal or with a nonzero code, so a crash fails the test here.
  const drawn = execFileSync(process.execPath, ['--input-type=module', '--eval', script]);
  expect(`${drawn}`).toBe('drawn\n');
});
