import type { CanvasDraft, DraftStart, KeptDraft } from '../../../shared/draft.ts';
import { Failure } from '../../../shared/failure.ts';
import type { Opening } from '../../../shared/opening.ts';
import { readStored } from '../read-stored.ts';
import { browserAccount } from './account.ts';
import { storeInBrowser } from './page-storage.ts';

/**
 * The keys of drafts and queues in the browser's storage. They are stored there and not at the backend,
 * because a page that is being closed has no time to send anything.
 */
export const keyOf = (kind: 'draft' | 'queue', workflowId: string, accountId?: string) =>
  `${prefixOf(kind, accountId)}${encodeURIComponent(workflowId)}`;
const prefixOf = (kind: 'draft' | 'queue', accountId = browserAccount().current()?.id ?? '') =>
  `morlavex.${kind}:${encodeURIComponent(accountId)}:`;

export const keysFrom = (start: string) =>
  Object.keys(localStorage).filter((key) => key.startsWith(start));

const readKey = (key: string) => readStored<KeptDraft>(key);

const write = (draft: KeptDraft, accountId?: string) =>
  storeInBrowser(keyOf('draft', draft.workflowId, accountId), JSON.stringify(draft));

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
  const earlier = start ? undefined : readKey(keyOf('draft', workflowId, accountId));
  const kept = start ? { ...start, workflowId, openingId: opening.id, changes: [] } : earlier;
  if (kept?.openingId !== opening.id) {
    throw new Failure('The draft has to start anew', { code: 'DRAFT_UNKNOWN' });
  }
  const changes = [...kept.changes, { version: opening.version, draft }];
  write({ ...kept, changes }, accountId);
}

export const readDraft = (workflowId: string) => readKey(keyOf('draft', workflowId));

export const discardDraft = (workflowId: string) =>
  localStorage.removeItem(keyOf('draft', workflowId));

export function forgetProject(workflowId: string) {
  for (const kind of ['draft', 'queue'] as const) localStorage.removeItem(keyOf(kind, workflowId));
}

/** The canvases that the account has never saved. */
export function readUnsavedDrafts() {
  const prefix = prefixOf('draft');
  return keysFrom(prefix).flatMap((key) => {
    const draft = readDraft(decodeURIComponent(key.slice(prefix.length)));
    return draft && !draft.base ? draft : [];
  });
}

/** Removes the draft after its project was saved, unless it contains later changes. */
export function removeSavedDraft(
  workflowId: string,
  { id, version }: Opening,
  revision: number,
  accountId?: string,
) {
  const key = keyOf('draft', workflowId, accountId);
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
