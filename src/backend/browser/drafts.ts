import type { CanvasDraft, DraftStart, KeptDraft } from '../../../shared/draft.ts';
import { Failure } from '../../../shared/failure.ts';
import type { Opening } from '../../../shared/opening.ts';
import { readStored } from '../read-stored.ts';
import { browserAccount } from './account.ts';
import { storeInBrowser } from './page-storage.ts';
import { findOtherTabs, tab } from './tab.ts';

/**
 * The keys of drafts and queues in the browser's storage. They are stored there and not at the backend,
 * because a page that is being closed has no time to send anything.
 */
export const keyOf = (kind: 'draft' | 'queue', workflowId: string, accountId?: string) =>
  `${prefixOf(kind, accountId)}${encodeURIComponent(workflowId)}`;
const prefixOf = (kind: 'draft' | 'queue', accountId = browserAccount().current()?.id ?? '') =>
  `morlavex.${kind}:${encodeURIComponent(accountId)}:`;

/** Each tab has its own draft, because two tabs can have different changes of the same project. */
const draftKey = (workflowId: string, accountId?: string) =>
  `${keyOf('draft', workflowId, accountId)}:${tab.id}`;
export const tabOf = (key: string) => key.slice(key.lastIndexOf(':') + 1);

export const keysFrom = (start: string) =>
  Object.keys(localStorage).filter((key) => key.startsWith(start));

const readKey = (key: string) => readStored<KeptDraft>(key);

const write = (draft: KeptDraft, accountId?: string) =>
  storeInBrowser(draftKey(draft.workflowId, accountId), JSON.stringify(draft));

/** The keys of drafts with changes, from this tab and from closed tabs. Other open tabs keep theirs. */
async function findDraftKeys(start: string) {
  const others = await findOtherTabs();
  return keysFrom(start).filter((key) => {
    if (others.has(tabOf(key))) return false;
    const isLeft = hasChanges(readKey(key));
    if (!isLeft && tabOf(key) !== tab.id) localStorage.removeItem(key);
    return isLeft;
  });
}

export function appendDraft({
  accountId,
  workflowId,
  opening,
  draft,
  start,
}: {
  accountId?: string;
  workflowId: string;
  opening: Opening;
  draft: CanvasDraft;
  start?: DraftStart;
}) {
  const earlier = start ? undefined : readKey(draftKey(workflowId, accountId));
  const kept = start ? { ...start, workflowId, openingId: opening.id, changes: [] } : earlier;
  if (kept?.openingId !== opening.id) {
    throw new Failure('The draft has to start anew', { code: 'DRAFT_UNKNOWN' });
  }
  const changes = [...kept.changes, { version: opening.version, draft }];
  write({ ...kept, changes }, accountId);
  if (start?.continues) discardLeftDraft(workflowId, start.continues, accountId);
}

const hasChanges = (draft?: KeptDraft) => draft !== undefined && draft.changes.length > 0;

/**
 * Reads the unsaved changes of a project, if there are any. Those of a closed tab stay where they are until
 * they are part of this tab's draft, since the project may not open after all.
 */
export async function readDraft(workflowId: string) {
  const left = await findDraftKeys(`${keyOf('draft', workflowId)}:`);
  return [draftKey(workflowId), ...left].map(readKey).find(hasChanges);
}

function discardLeftDraft(workflowId: string, openingId: string, accountId?: string) {
  const own = draftKey(workflowId, accountId);
  for (const key of keysFrom(`${keyOf('draft', workflowId, accountId)}:`)) {
    if (key !== own && readKey(key)?.openingId === openingId) localStorage.removeItem(key);
  }
}

/** Removes this tab's draft of the project, and that of a closed tab if the opening that wrote it is given. */
export function discardDraft(workflowId: string, openingId?: string) {
  localStorage.removeItem(draftKey(workflowId));
  if (openingId) discardLeftDraft(workflowId, openingId);
}

export function forgetProject(workflowId: string) {
  for (const kind of ['draft', 'queue'] as const) {
    for (const key of keysFrom(`${keyOf(kind, workflowId)}:`)) localStorage.removeItem(key);
  }
}

/**
 * The canvases that the account has never saved. Those of closed tabs are restored only in a new tab,
 * because any other tab has a canvas already.
 */
export async function readUnsavedDrafts() {
  const left = await findDraftKeys(prefixOf('draft'));
  return left.flatMap((key) => {
    const draft = readKey(key);
    return draft && !draft.base && (tab.isNew || tabOf(key) === tab.id) ? draft : [];
  });
}

/** Removes the draft after its project was saved, unless it contains later changes. */
export function removeSavedDraft(
  workflowId: string,
  { id, version }: Opening,
  revision: number,
  accountId?: string,
) {
  const key = draftKey(workflowId, accountId);
  const latest = readKey(key);
  const isOlder = latest?.openingId === id && (latest.changes.at(-1)?.version ?? 0) > version;
  if (isOlder) return;
  localStorage.removeItem(key);
  const base = { revision, openingId: id };
  try {
    write({ workflowId, openingId: id, base, isWhole: false, changes: [] }, accountId);
  } catch {
    // Without this entry, the next draft contains the whole canvas.
  }
}
