import type { CanvasDraft, DraftStart, KeptDraft } from '../../../shared/draft.ts';
import { Failure } from '../../../shared/failure.ts';
import type { Opening } from '../../../shared/opening.ts';
import { browserAccount } from './account.ts';
import { storeInBrowser } from './page-storage.ts';
import { findOtherTabs, tab } from './tab.ts';

/**
 * What was done since the last save, and what the queue still has to generate, in the browser's own
 * storage: a page that goes has no time left to send it.
 */
const keyOf = (kind: 'draft' | 'queue', workflowId: string) =>
  `${prefixOf(kind)}${encodeURIComponent(workflowId)}`;
const prefixOf = (kind: 'draft' | 'queue') =>
  `morlavex.${kind}:${encodeURIComponent(browserAccount().current()?.id ?? '')}:`;

/** Each tab drafts for itself: two may have the same project open, and one not be able to save. */
const draftKey = (workflowId: string) => `${keyOf('draft', workflowId)}:${tab.id}`;
const tabOf = (key: string) => key.slice(key.lastIndexOf(':') + 1);

const keysFrom = (start: string) =>
  Object.keys(localStorage).filter((key) => key.startsWith(start));

function readKey(key: string): KeptDraft | undefined {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null') ?? undefined;
  } catch {
    return undefined;
  }
}

const write = (draft: KeptDraft) =>
  storeInBrowser(draftKey(draft.workflowId), JSON.stringify(draft));

/** The drafts of this tab and of closed ones. The other open tabs go on with their own. */
async function findLeft(start: string) {
  const others = await findOtherTabs();
  return keysFrom(start).filter((key) => {
    if (others.has(tabOf(key))) return false;
    const isLeft = hasChanges(readKey(key));
    if (!isLeft && tabOf(key) !== tab.id) localStorage.removeItem(key);
    return isLeft;
  });
}

export function appendDraft({
  workflowId,
  opening,
  draft,
  start,
}: {
  workflowId: string;
  opening: Opening;
  draft: CanvasDraft;
  start?: DraftStart;
}) {
  const earlier = start ? undefined : readKey(draftKey(workflowId));
  const kept = start ? { ...start, workflowId, openingId: opening.id, changes: [] } : earlier;
  if (kept?.openingId !== opening.id) {
    throw new Failure('The draft has to start anew', { code: 'DRAFT_UNKNOWN' });
  }
  write({ ...kept, changes: [...kept.changes, { version: opening.version, draft }] });
}

const hasChanges = (draft?: KeptDraft) => draft !== undefined && draft.changes.length > 0;

/** What a closed tab has left is from now on in the hands of this one. */
function takeOver(draft: KeptDraft, key: string) {
  const own = draftKey(draft.workflowId);
  if (key === own || hasChanges(readKey(own))) return;
  localStorage.removeItem(key);
  write(draft);
}

/** Nothing where everything has been saved. */
export async function readDraft(workflowId: string) {
  const left = await findLeft(`${keyOf('draft', workflowId)}:`);
  for (const key of [draftKey(workflowId), ...left]) {
    const draft = readKey(key);
    if (!draft || !hasChanges(draft)) continue;
    takeOver(draft, key);
    return draft;
  }
  return undefined;
}

export const discardDraft = (workflowId: string) => localStorage.removeItem(draftKey(workflowId));

export function forgetProject(workflowId: string) {
  for (const key of keysFrom(`${keyOf('draft', workflowId)}:`)) localStorage.removeItem(key);
  keepQueue(workflowId, null);
}

/**
 * The canvases that the account never saved. Those of closed tabs come back in a new tab: any other has a
 * canvas of its own.
 */
export async function readUnsavedDrafts() {
  const left = await findLeft(prefixOf('draft'));
  return left.flatMap((key) => {
    const draft = readKey(key);
    if (!draft || draft.base || !(tab.isNew || tabOf(key) === tab.id)) return [];
    takeOver(draft, key);
    return draft;
  });
}

/** The project was saved as this opening had it at this version; what came later stays. */
export function settleDraft(workflowId: string, { id, version }: Opening, revision: number) {
  const latest = readKey(draftKey(workflowId));
  const isOlder = latest?.openingId === id && (latest.changes.at(-1)?.version ?? 0) > version;
  if (isOlder) return;
  discardDraft(workflowId);
  const base = { revision, openingId: id };
  try {
    write({ workflowId, openingId: id, base, isWhole: false, changes: [] });
  } catch {
    // The next draft then starts anew.
  }
}

export const readQueue = (workflowId: string) => localStorage.getItem(keyOf('queue', workflowId));

export function keepQueue(workflowId: string, queue: string | null) {
  const key = keyOf('queue', workflowId);
  if (queue === null) localStorage.removeItem(key);
  else storeInBrowser(key, queue);
}
