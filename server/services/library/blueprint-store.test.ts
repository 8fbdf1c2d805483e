import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { StoredDocument } from '../../../shared/library-documents.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import {
  createBlueprint,
  deleteBlueprintById,
  getBlueprintById,
  listBlueprints,
  updateBlueprintById,
} from './blueprint-store.ts';

let folder: string;
/**
 * Marks each node, so that a result shows whether the nodes went through the sanitizer, and how
 * often.
 */
const sanitize = (nodes: unknown) =>
  Array.isArray(nodes) ? nodes.map((node) => `clean ${node}`) : nodes;
const create = (blueprint: StoredDocument) => createBlueprint(folder, blueprint, sanitize);
const update = (id: string, patch: StoredDocument) =>
  updateBlueprintById(folder, id, patch, sanitize);

beforeEach(() => {
  folder = temporaryFolder('morlavex-blueprints');
});

test.each([{}, { name: '' }, { name: 7 }, { name: 'A', id: '../a' }, { name: 'A', id: 'a\\b' }])(
  '%j is refused and nothing is written',
  (blueprint) => {
    // Name and id are checked before the folder lock is taken, so a refusal leaves the folder
    // empty.
    expect(() => create(blueprint)).toThrow(expect.objectContaining({ statusCode: 400 }));
    expect(readdirSync(folder)).toEqual([]);
  },
);

test('a blueprint is stored whole, with lists and counts of its own', () => {
  const { id, updatedAt, ...rest } = create({ name: 'A', groups: {}, nodeCount: 9, colour: 'red' });
  // The groups were sent as an object, which becomes an empty list, and the sent count of 9 gives
  // way to 0.
  const empty = { nodes: [], groups: [], nodeCount: 0, groupCount: 0 };
  expect(rest).toEqual({ name: 'A', colour: 'red', createdAt: updatedAt, ...empty });
  expect(getBlueprintById(folder, id)).toEqual({ id, updatedAt, ...rest });
  const sent = { id: 'mine', createdAt: '2020-01-01T00:00:00.000Z' };
  expect(create({ name: 'B', ...sent, nodes: [1] })).toMatchObject({ ...sent, nodes: ['clean 1'] });
});

test('an update changes what it names, but never the id and the counts', () => {
  create({ id: 'a', name: 'A', nodes: [1, 2], groups: [1] });
  const { updatedAt, ...stored } = getBlueprintById(folder, 'a') ?? {};
  // A patch value of undefined counts as not sent, so the stored nodes stay and are not sanitized
  // twice, which would give "clean clean 1".
  expect(update('a', { name: '', nodes: undefined })).toMatchObject({
    found: true,
    blueprint: { ...stored, name: '' },
  });
  expect(update('a', { id: 'b', nodeCount: 9, nodes: [3], groups: {} })).toMatchObject({
    blueprint: { id: 'a', nodes: ['clean 3'], nodeCount: 1, groups: [], groupCount: 0 },
  });
  expect(update('b', { name: 'B' })).toEqual({ found: false });
  expect(deleteBlueprintById(folder, 'a')).toEqual({ found: true });
  expect(deleteBlueprintById(folder, 'a')).toEqual({ found: false });
});

test('the list is newest first, counts for itself and leaves out damaged files', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const store = (id: string, document: object) =>
    writeFileSync(join(folder, `${id}.json`), JSON.stringify({ id, ...document }));
  // Written past the store, so the wrong count of 7 is really on disk. The list must still report
  // 2.
  store('old', { updatedAt: '2020-01-01', nodes: [1, 2], nodeCount: 7 });
  store('new', { updatedAt: '2021-01-01' });
  writeFileSync(join(folder, 'damaged.json'), '{');
  expect(await listBlueprints(folder)).toMatchObject([
    { id: 'new', nodeCount: 0, groupCount: 0 },
    { id: 'old', nodeCount: 2 },
  ]);
  // The list skips a damaged file with a warning, but asking for it by id throws.
  expect(() => getBlueprintById(folder, 'damaged')).toThrow('damaged');

  // Creating over a damaged file succeeds, and its old content survives in a copy beside it.
  create({ id: 'damaged', name: 'Again' });
  const copy = readdirSync(folder).find((name) => name.includes('.corrupt-')) ?? '';
  expect(readFileSync(join(folder, copy), 'utf8')).toBe('{');
  warn.mockRestore();
});
