/*
 * Tests what collectResults keeps in a real folder when something is in the way: a blocked file
 * name, an empty result, an odd node id or a full disk. setUp binds a folder and a node id to a
 * collect function and a listing of the files. The last test is skipped where no small disk is
 * available.
 */
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { mountSmallDisk } from '../../../tests/kit/full-disk.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { collectResults } from './result-files.ts';

vi.mock('../../../shared/pause.ts', () => import('../../../tests/kit/short-pause.ts'));

const disk = mountSmallDisk();
afterAll(() => disk?.remove());

function setUp(nodeId = 'n', folder = temporaryFolder('results'), onHold?: () => void) {
  // Leaves out the hidden helper files, so that the counts cover only results and their
  // descriptions.
  const isMedia = (name: string) => !/^\.(sidecar|lock)/.test(name);
  const collect = (...contents: string[]) =>
    collectResults({
      type: 'image',
      folder,
      asList: true,
      label: 'Fal',
      names: { nodeId },
      media: contents.map((text) => ({ bytes: Buffer.from(text), extension: 'png' })),
      description: { prompt: '', model: 'm', providerTaskId: 'task' },
      onHold,
    });
  return { folder, collect, files: () => readdirSync(folder).filter(isMedia) };
}

test('a result that cannot be kept takes no other with it, and comes with the next try', async () => {
  const { folder, collect, files } = setUp();
  // A folder that isn't empty takes the name of the second result's description, so that it can't
  // be written. Together with the empty third result, positions 2 and 3 are missing, counted from
  // 1.
  const inTheWay = join(folder, 'n_1.json');
  mkdirSync(join(inTheWay, 'folder'), { recursive: true });
  const { urls, missing } = await collect('a', 'b', '');
  expect(urls).toHaveLength(1);
  expect(missing.map(({ position }) => position)).toEqual([2, 3]);
  rmSync(inTheWay, { recursive: true });

  const again = await collect('a', 'b', 'c');
  expect(again).toMatchObject({
    urls: [urls[0], expect.any(String), expect.any(String)],
    missing: [],
  });
  expect(files()).toHaveLength(6);
});

test.each(['漢'.repeat(150), '../../a', 'x'.repeat(10_000)])(
  'a result is kept, whatever a foreign project calls its node',
  async (nodeId) => {
    const { collect, files } = setUp(nodeId);
    expect((await collect('a', 'b')).missing).toEqual([]);
    // Two files for each result, all directly in the folder, so '../../a' has not led out of it.
    expect(files()).toHaveLength(4);
  },
);

test.skipIf(!disk)('a paid result that cannot be fetched again waits for a full disk', async () => {
  disk!.fill();
  // Room is made only after this was called, which proves that collecting waited.
  const onHold = vi.fn();
  const collecting = setUp('n', disk!.folder, onHold).collect('a');
  await vi.waitFor(() => expect(onHold).toHaveBeenCalled());
  disk!.makeRoom();
  expect(await collecting).toMatchObject({ urls: [expect.any(String)], missing: [] });
});
