/*
 * Checks that a media extension and the folders before it are dropped, while other extensions stay
 * and missing names get the fallback.
 */
import { expect, test } from 'vitest';
import { getUploadedAssetDisplayName } from './uploaded-asset-name.ts';

test.each([
  ['C:\\Users\\ada\\Beach Day.JPG', 'Beach Day'],
  ['/home/ada/clip.final.mp4', 'clip.final'],
  ['notes.txt', 'notes.txt'],
  ['.png', '.png'],
  ['', 'Uploaded Asset'],
  [undefined, 'Uploaded Asset'],
])('%s is called "%s"', (filename, name) => {
  expect(getUploadedAssetDisplayName(filename)).toBe(name);
});
