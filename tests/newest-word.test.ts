import { cpSync, existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { makeNode } from './kit/make-node.ts';
import { createProjectWorld, DRAFTED_AFTER_MS, idsIn, looksOf } from './kit/project-world.ts';
import { chooseSeeds, createRandom } from './kit/random.ts';

const seeds = chooseSeeds('MORLAVEX_RANDOM_LIVES', 20);
const DAYS = 12;

let folder: string;
beforeEach(() => {
  folder = temporaryFolder('morlavex-days');
  let ids = 0;
  vi.spyOn(crypto, 'randomUUID').mockImplementation(
    () => `id-${String(++ids).padStart(5, '0')}` as ReturnType<typeof crypto.randomUUID>,
  );
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/** How a project looked when it was last on the screen, and the file that it had then. */
interface LastSeen {
  file: string | undefined;
  /** One of these: what changed in the last moment before a kill may be lost. */
  looks: string[];
  earlier: string[];
}

/** Whether each part of a canvas is as in one of the others. */
function isMadeOf(looks: string, others: string[]) {
  const partsOf = (one: string) => {
    const [title, viewport, nodes] = JSON.parse(one) as [string, object, object[]];
    return [title, viewport, ...nodes].map((part) => JSON.stringify(part));
  };
  const known = new Set(others.flatMap(partsOf));
  return partsOf(looks).every((part) => known.has(part));
}

test.each(seeds)('no older word ever replaces a newer one (%i)', async (seed) => {
  const random = createRandom(seed);
  const world = createProjectWorld(folder, random);
  const { finish, textOf, ids } = world;
  const diary: string[] = [];
  const seen = new Map<string, LastSeen>();
  /** What was on the screen at the end of a day, if it had no project yet. */
  let unnamed: string[] | undefined;
  const opened = new Set<string | undefined>();
  /** How the projects looked that other computers have saved since they were last on the screen. */
  const synced = new Map<string, string>();
  const copies: string[] = [];
  let words = 0;
  type Window = Awaited<ReturnType<typeof world.openWindow>>;

  const looksOfFile = (id: string) => looksOf(world.contentOf(id));

  /** To be called when a canvas comes on the screen. */
  function expectAsLeft(window: Window) {
    const { workflowId: id } = window.canvas.getState();
    const told = `day by day: ${diary.join(', ')}`;
    const now = window.looks();
    const last = id ? seen.get(id) : undefined;
    /** Whether what was done last is joined with a file that has come from elsewhere. */
    const isJoinedWith = (theirs?: string) =>
      theirs && last?.looks.some((look) => isMadeOf(now, [look, theirs]));
    // A canvas without nodes is none, and may have been the latest that was kept.
    const mayBeNone = unnamed?.some((look) => look.endsWith('[]]'));
    if (unnamed && !mayBeNone) expect(last, `another canvas; ${told}`).toBeUndefined();
    if (window.isAsked()) {
      if (!id || !isJoinedWith(looksOfFile(id))) expect(last?.looks, told).toContain(now);
      window.forget(id ?? '');
    } else if (!id) {
      if (!mayBeNone) expect(unnamed ?? [now], told).toContain(now);
    } else if (last?.file === textOf(id)) {
      // Only what the person saves is empty, so the file may come back. Closing may have joined another one.
      const wasEmptied = last?.looks.at(-1)?.endsWith('[]]') && now === looksOfFile(id);
      if (!wasEmptied && !isJoinedWith(synced.get(id))) expect(last?.looks, told).toContain(now);
    } else {
      // A backup of what was once open may bring back what was then done on it.
      const drafted = opened.has(textOf(id)) && last ? [...last.looks, ...last.earlier] : [];
      const looks = [looksOfFile(id), ...drafted, ...(unnamed ?? [])];
      if (!isJoinedWith(looksOfFile(id))) expect(looks, told).toContain(now);
    }
    if (id) {
      opened.add(textOf(id));
      synced.delete(id);
    }
    unnamed = undefined;
  }

  function see(id: string, isKnown: boolean, looks: string[]) {
    const { looks: last = [], earlier = [] } = seen.get(id) ?? {};
    const file = isKnown ? textOf(id) : 'of somebody else';
    seen.set(id, { file, looks, earlier: [...earlier, ...last] });
  }

  /** To be called at the end of a day. */
  function remember({ canvas, ...window }: Window, looks: string[]) {
    const { workflowId: id, version, savedVersion } = canvas.getState();
    unnamed = id ? undefined : looks;
    if (!id) return;
    // What was done in the last moment before somebody else's file arrived is not asked about.
    const isKept = window.knowsFile(id) || (window.isAsked() && version !== savedVersion);
    see(id, isKept, looks);
  }

  /** Leaves the canvas for another; what was on it is saved then. */
  async function change(window: Window, leave: () => Promise<boolean>) {
    const looks = window.lastLooks(0);
    const { workflowId, openings } = window.canvas.getState();
    const isKnown = workflowId === undefined || window.knowsFile(workflowId);
    if (!(await finish(leave())) || openings === window.canvas.getState().openings) return false;
    const id = window.left();
    if (id) see(id, isKnown, looks);
    return true;
  }

  const acts: Record<string, (window: Window) => unknown> = {
    draw: ({ canvas }) =>
      canvas.edit({
        kind: 'add',
        nodes: [makeNode(`n${++words}`, 'Image', { prompt: `word ${words}` })],
      }),
    write({ canvas }) {
      const node = random.pick(canvas.getState().nodes);
      if (node) canvas.edit({ kind: 'patch', id: node.id, patch: { prompt: `word ${++words}` } });
    },
    remove({ canvas }) {
      const all = canvas.getState().nodes.map(({ id }) => id);
      canvas.edit({ kind: 'remove', ids: random.chance(0.2) ? all : all.slice(0, 1) });
    },
    pan: ({ canvas }) => canvas.edit({ kind: 'viewport', viewport: { x: ++words, y: 0, zoom: 1 } }),
    save: ({ project }) => finish(project.save()),
    wait: () => world.wait(random.between(100, 12_000)),
    async open(window) {
      const id = random.pick(ids());
      if (id && (await change(window, () => window.project.open(id)))) expectAsLeft(window);
    },
    startNew: (window) => change(window, () => window.project.startNew()),
    async discard(window) {
      const { workflowId } = window.canvas.getState();
      await finish(window.project.discardAndStartNew());
      if (!workflowId) return;
      see(workflowId, true, [looksOfFile(workflowId)]);
    },
    async answer(window) {
      const { workflowId = '' } = window.canvas.getState();
      if (!window.isAsked()) return;
      const choice = random.pick(['reload', 'copy'] as const);
      if (await finish(window.project.resolveConflict(choice))) see(workflowId, false, []);
    },
    elsewhere: () => changeElsewhere(),
  };

  /** What backups and other computers do to the folder, whether the application runs or not. */
  function changeElsewhere() {
    const kind = random.pick(['copy', 'copy', 'put back', 'sync', 'twin']);
    diary.push(kind);
    if (kind === 'copy' || copies.length === 0) {
      copies.push(world.copyLibrary(`copy-${copies.length}`));
      return;
    }
    const copy = random.pick(copies);
    const id = random.pick(idsIn(copy));
    if (!id) return;
    const project = join(world.workflowsDir, `${id}.json`);
    if (kind === 'twin') {
      if (existsSync(project)) cpSync(project, project.replace('.json', ' copy.json'));
      return;
    }
    cpSync(join(copy, `${id}.json`), project);
    if (kind === 'put back') return;
    const stored = world.contentOf(id);
    const revision = stored.revision + 1;
    const title = `Title ${++words}`;
    const opening = { id: `elsewhere-${words}`, version: 1, revision };
    const file = { ...stored, title, revision, opening };
    writeFileSync(project, JSON.stringify(file));
    synced.set(id, looksOf(file));
  }

  for (let day = 1; day <= DAYS; day += 1) {
    diary.push(`DAY ${day}`);
    const window = await world.openWindow();
    expectAsLeft(window);
    const count = random.between(1, 12);
    for (let act = 0; act < count; act += 1) {
      const name = random.pick([...Object.keys(acts), 'draw', 'write', 'write', 'wait']);
      diary.push(name);
      await acts[name]?.(window);
      if (random.chance(0.7)) await world.wait(random.between(0, 2000));
    }
    expect(window.overwritten, `day by day: ${diary.join(', ')}`).toEqual([]);
    if (random.chance(0.5)) {
      diary.push('closed');
      const looks = window.lastLooks(0);
      await window.close();
      remember(window, looks);
    } else {
      diary.push('killed');
      remember(window, window.lastLooks(DRAFTED_AFTER_MS));
      window.kill();
    }
    if (random.chance(0.3)) changeElsewhere();
    world.sleep(random.between(0.1, 3) * 86_400_000);
  }
});
