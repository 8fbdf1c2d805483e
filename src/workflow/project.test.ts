import { beforeEach, expect, test, vi } from 'vitest';
import type { CanvasDraft } from '../../shared/draft.ts';
import { Failure } from '../../shared/failure.ts';
import { createCanvas } from '../canvas/store.ts';
import { makeNode } from '../canvas/testing.ts';
import { createProject, type ProjectLibrary } from './project.ts';

interface Stored {
  revision: number;
  title: string;
  nodes: unknown[];
}

/** A library in memory with the rules that matter here: revisions, and drafts settled by saves. */
function createLibrary() {
  const projects = new Map<string, Stored>();
  const drafts = new Map<string, { version: number; draft: CanvasDraft }[]>();
  const library: ProjectLibrary = {
    async save({ id, expectedRevision, draftVersion, ...fields }) {
      const stored = projects.get(id as string);
      if (stored && stored.revision !== expectedRevision) {
        throw new Failure('Workflow changed in another window. Reload before saving.', {
          code: 'WORKFLOW_CONFLICT',
        });
      }
      const savedId = (id as string) ?? `project-${projects.size + 1}`;
      const revision = (stored?.revision ?? 0) + 1;
      projects.set(savedId, structuredClone({ ...fields, revision }) as unknown as Stored);
      const later = (drafts.get((id as string) ?? '') ?? []).filter(
        ({ version }) => version > (draftVersion as number),
      );
      drafts.delete((id as string) ?? '');
      drafts.set(savedId, later);
      return { success: true, id: savedId, revision, updatedAt: '' };
    },
    async load(id) {
      const stored = projects.get(id);
      if (!stored) throw new Failure('Workflow not found');
      return structuredClone(stored) as never;
    },
    loadPublic: async () => ({ title: 'Shared', nodes: [], revision: 9 }),
    recent: async () => [...projects.keys()].map((id) => ({ id, nodeCount: 0, imageUrls: [] })),
    remove: async (id) => projects.delete(id),
    async appendDraft(id = '', version, draft) {
      drafts.set(id, [...(drafts.get(id) ?? []), { version, draft: structuredClone(draft) }]);
    },
    readDraft: async (id = '') => (drafts.get(id) ?? []).map(({ draft }) => draft),
    discardDraft: async (id = '') => drafts.delete(id),
  };
  return { library, projects, drafts };
}

vi.stubGlobal('window', new EventTarget());
const memory = new Map<string, string>();
vi.stubGlobal('localStorage', {
  getItem: (key: string) => memory.get(key) ?? null,
  setItem: (key: string, value: string) => memory.set(key, value),
});

/** One page on a library: starting another one is what a restart does. */
function openWindow(library: ProjectLibrary) {
  const canvas = createCanvas();
  const project = createProject(canvas, library);
  const draw = (id: string) => canvas.edit({ kind: 'add', nodes: [makeNode(id)] });
  const shown = () => canvas.getState().nodes.map(({ id }) => id);
  return { canvas, project, draw, shown };
}

beforeEach(() => {
  memory.clear();
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockReturnValue();
});

test('quick saves follow one another, each with the revision that the one before answered', async () => {
  const { library, projects } = createLibrary();
  const { canvas, project, draw } = openWindow(library);
  draw('a');
  const first = project.save();
  draw('b');
  await Promise.all([first, project.save()]);
  expect(projects.get('project-1')).toMatchObject({
    revision: 2,
    nodes: [{ id: 'a' }, { id: 'b' }],
  });
  expect(canvas.hasUnsavedChanges()).toBe(false);
});

test('what was drawn is saved before another canvas opens, and comes back with its project', async () => {
  const { library, projects } = createLibrary();
  const { canvas, project, draw, shown } = openWindow(library);
  draw('a');
  await project.startNew();
  expect(shown()).toEqual([]);
  draw('b');
  expect(await project.open('project-1')).toBe(true);
  expect(shown()).toEqual(['a']);
  expect(projects.get('project-2')?.nodes).toMatchObject([{ id: 'b' }]);
  expect(canvas.undo()).toBe(false);
});

test('a killed window loses nothing older than a moment, saved before or not', async () => {
  const { library } = createLibrary();
  const before = openWindow(library);
  await before.project.switchAccount('ada');
  before.project.watch();
  before.draw('a');
  await vi.advanceTimersByTimeAsync(400);

  const after = openWindow(library);
  await after.project.switchAccount('ada');
  expect(after.shown()).toEqual(['a']);
  expect(after.canvas.hasUnsavedChanges()).toBe(true);
  await after.project.save();
  after.project.watch();
  after.draw('b');
  await vi.advanceTimersByTimeAsync(400);

  const last = openWindow(library);
  await last.project.switchAccount('ada');
  expect(last.shown()).toEqual(['a', 'b']);
});

test('what is drawn while the first save is under way comes back with its project', async () => {
  const { library, drafts } = createLibrary();
  const { save } = library;
  const slow: ProjectLibrary = {
    ...library,
    async save(document) {
      const saved = await save(document);
      await new Promise((done) => setTimeout(done, 1000));
      return saved;
    },
  };
  const before = openWindow(slow);
  await before.project.switchAccount('ada');
  before.project.watch();
  before.draw('a');
  before.project.save();
  before.draw('b');
  await vi.advanceTimersByTimeAsync(1400);
  expect(drafts.get('')).toBeUndefined();

  const after = openWindow(library);
  await after.project.switchAccount('ada');
  expect(after.shown()).toEqual(['a', 'b']);
});

test('a project that changed elsewhere is not saved over, and both ways out keep what they say', async () => {
  const { library, projects } = createLibrary();
  const mine = openWindow(library);
  mine.draw('a');
  await mine.project.save();
  const theirs = openWindow(library);
  await theirs.project.open('project-1');
  theirs.draw('b');
  await theirs.project.save();

  mine.draw('c');
  expect(await mine.project.save()).toBeUndefined();
  expect(mine.project.store.getState().trouble?.kind).toBe('changed-elsewhere');
  expect(await mine.project.startNew()).toBe(false);

  await mine.project.resolveConflict('copy');
  expect(projects.get('project-2')?.nodes).toHaveLength(2);
  expect(projects.get('project-1')?.nodes).toMatchObject([{ id: 'a' }, { id: 'b' }]);
});

test('after a conflict the other version can be taken instead, and be saved again', async () => {
  const { library, projects } = createLibrary();
  const mine = openWindow(library);
  mine.draw('a');
  await mine.project.save();
  const theirs = openWindow(library);
  await theirs.project.open('project-1');
  theirs.draw('b');
  await theirs.project.save();
  mine.draw('c');
  await mine.project.save();

  await mine.project.resolveConflict('reload');
  expect(mine.project.store.getState().trouble).toBeUndefined();
  mine.draw('d');
  expect(await mine.project.save()).toBeDefined();
  expect(projects.get('project-1')?.nodes).toMatchObject([{ id: 'a' }, { id: 'b' }, { id: 'd' }]);
});

test('nodes of a newer version are not shown, and no save loses them', async () => {
  const { library, projects } = createLibrary();
  const newer = { id: 'n', type: 'Hologram', depth: 3 };
  projects.set('new', { revision: 1, title: 'New', nodes: [makeNode('a'), newer] });
  const canvas = createCanvas();
  const tell = vi.fn();
  const project = createProject(canvas, library, tell);
  await project.open('new');
  expect(tell).toHaveBeenCalledWith(expect.stringContaining('newer version'));
  canvas.edit({ kind: 'add', nodes: [makeNode('b')] });
  await project.save();
  expect(projects.get('new')?.nodes).toMatchObject([{ id: 'a' }, { id: 'b' }, newer]);

  await project.startNew();
  canvas.edit({ kind: 'add', nodes: [makeNode('c')] });
  await project.save();
  expect(projects.get('project-2')?.nodes).toMatchObject([{ id: 'c' }]);
});

test('each account finds its own canvas again', async () => {
  const { library } = createLibrary();
  const { project, draw, shown } = openWindow(library);
  await project.switchAccount('ada');
  draw('a');
  await project.save();
  await project.switchAccount(undefined);
  expect(shown()).toEqual([]);
  await project.switchAccount('ada');
  expect(shown()).toEqual(['a']);
});

test('a deleted project makes room for a new canvas, and is forgotten', async () => {
  const { library } = createLibrary();
  const { canvas, project, draw } = openWindow(library);
  await project.switchAccount('ada');
  draw('a');
  await project.save();
  await project.remove('project-1');
  expect(canvas.getState()).toMatchObject({ nodes: [], workflowId: undefined });
  expect(memory.get('morlavex.session.memory.v1')).not.toContain('project-1');
});
