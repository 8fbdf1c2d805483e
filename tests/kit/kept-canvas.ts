import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { KeptDraft } from '../../shared/draft.ts';
import type { Envelope } from '../../shared/envelope.ts';
import type { WorkflowDocument, WorkflowSaveResult } from '../../shared/library-documents.ts';

type Ask = (name: string, payload: object) => Promise<Envelope<unknown> | undefined>;

const LAST_ATTEMPTS = 60;

/**
 * Changes and saves a canvas as the window does, until `mayGoOn` returns false. The title counts the
 * changes. Returns the faults: lost changes and wrongly refused requests.
 */
export async function drawAndSave(ask: Ask, mayGoOn: () => boolean) {
  const id = randomUUID();
  const openingId = randomUUID();
  const faults: string[] = [];
  const counts = { drafts: 0, saves: 0 };
  let revision: number | undefined;
  /** The number of the last change that was confirmed as saved, in a draft or in the project. */
  let kept = 0;
  let isDraftKnown = false;

  /** Sends a request. Undefined if the answer was lost, or if a new process doesn't know the draft. */
  async function tell<Value>(name: string, payload: object) {
    const envelope = await ask(name, payload);
    if (envelope?.ok) return envelope as { value?: Value };
    if (envelope && envelope.code !== 'DRAFT_UNKNOWN') faults.push(`${name}: ${envelope.message}`);
    return undefined;
  }

  async function save(version: number) {
    const saved = await tell<WorkflowSaveResult>('save-workflow', {
      id,
      title: `${version}`,
      nodes: ['a'.repeat(300_000)],
      expectedRevision: revision,
      opening: { id: openingId, version },
      expectedOpening: revision && openingId,
    });
    if (!saved) return false;
    revision = saved.value?.revision;
    kept = version;
    counts.saves += 1;
    return true;
  }

  async function keepDraft(version: number) {
    const change = { opening: { id: openingId, version }, draft: { title: `${version}` } };
    const start = { isWhole: true, base: revision && { revision, openingId } };
    const told = { workflowId: id, ...change, ...(!isDraftKnown && { start }) };
    isDraftKnown = (await tell('append-draft', told)) !== undefined;
    if (!isDraftKnown) return;
    kept = version;
    counts.drafts += 1;
  }

  async function open() {
    const project = await tell<WorkflowDocument>('get-workflow', { workflowId: id });
    const draft = await tell<KeptDraft>('read-draft', { workflowId: id });
    if (!project || !draft) return false;
    const changes = draft.value?.changes.map((change) => change.draft) ?? [];
    const newest = Math.max(...[project.value, ...changes].map((state) => Number(state?.title)));
    if (newest < kept) faults.push(`Change ${kept} was kept, and ${newest} is there`);
    return true;
  }

  let version = 1;
  for (; mayGoOn(); version += 1) {
    await (revision === undefined || version % 5 === 0 ? save(version) : keepDraft(version));
    if (version % 7 === 0 && revision !== undefined) await open();
  }
  // A process can still be killed once more here. After that, both steps must succeed.
  for (const step of [() => save(version), open]) {
    let isDone = await step();
    for (let attempt = 1; !isDone && attempt < LAST_ATTEMPTS; attempt += 1) {
      await pause(500);
      isDone = await step();
    }
    if (!isDone) faults.push('There is no answer any more');
  }
  return { ...counts, faults };
}
