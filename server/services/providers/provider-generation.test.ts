/*
 * Covers the cleaning of a generation record and the search for a video's record among description
 * files in a temporary folder.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import {
  createProviderGenerationMetadata,
  normalizeProviderGenerationMetadata,
  readProviderGenerationForLibraryVideo,
} from './provider-generation.ts';

// In the last row the provider's id is trimmed, while the empty `draftId`, the text 'true' in
// place of a boolean, and the unknown field are dropped.
test.each([
  { value: [{ providerId: 'fal', modelId: 'm' }], clean: undefined },
  { value: { providerId: 'fal', modelId: ' ' }, clean: undefined },
  {
    value: { providerId: ' fal ', modelId: 'm', draftId: '', statefulEditable: 'true', secret: 1 },
    clean: { providerId: 'fal', modelId: 'm' },
  },
])('$value becomes $clean', ({ value, clean }) => {
  expect(normalizeProviderGenerationMetadata(value)).toEqual(clean);
});

test('a video is found by its file, though its description has the name of its node', () => {
  const folder = temporaryFolder('videos');
  const providerGeneration = createProviderGenerationMetadata({
    providerId: 'google',
    modelId: 'gemini-omni',
    interactionId: 'i',
  });
  // The description is named after the id and not after the video, so the search has to compare
  // the `filename` fields.
  const describe = (id: string, fields: object) =>
    writeFileSync(join(folder, `${id}.json`), JSON.stringify({ id, ...fields }));
  // Belongs to another video; its record would come back if the file names weren't compared.
  describe('other', {
    filename: 'vid_2.mp4',
    providerGeneration: { providerId: 'x', modelId: 'y' },
  });
  describe('node', { filename: 'vid_1.mp4', providerGeneration });
  // Invalid JSON, which the search has to pass over without throwing.
  writeFileSync(join(folder, 'damaged.json'), '{');
  const read = (address: string) => readProviderGenerationForLibraryVideo(address, folder);
  // The query is cut off before the file name is compared.
  expect(read('/library/videos/vid_1.mp4?t=123')).toEqual(providerGeneration);
  expect(read('/library/videos/vid_3.mp4')).toBeUndefined();
  expect(read('https://host/library/videos/vid_1.mp4')).toBeUndefined();
});
