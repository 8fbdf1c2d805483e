/*
 * Checks that an SVG whose filters need far too much work is ended from outside once its time is
 * up.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { drawSvg } from './drawing.ts';

test('a drawing that would take hours is given up', async () => {
  const folder = temporaryFolder('drawing');
  const work = '<feTurbulence numOctaves="200"/><feMorphology operator="dilate" radius="300"/>';
  const filter = `<filter id="f">${work.repeat(30)}</filter>`;
  const size = 'width="2048" height="2048"';
  const source = join(folder, 'a.svg');
  writeFileSync(
    source,
    `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${filter}<rect ${size} filter="url(#f)"/></svg>`,
  );
  // The limit of 1500 ms replaces the default of 20 seconds, and passes long before the drawing
  // process would end itself.
  await expect(drawSvg(source, join(folder, 'a.png'), 1500)).rejects.toThrow('SIGKILL');
});
