/*
 * Holds the feedback draft and carries it from attaching pictures to sending. Pictures are
 * filtered, scaled down, checked for size and read into data URLs before they join the store;
 * sending bundles them with the message and recent run data. The phase goes from idle to sending
 * to sent and back to idle, or from sending straight back to idle on failure. Both long operations
 * call watchAccount before their first await and ask it again before they write, so a result
 * doesn't land in another account's draft.
 */
import { Failure, messageOf } from '../../../shared/failure.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { getApiLogEntries } from '../../backend/call-log/index.ts';
import { blobToDataUrl } from '../../backend/data-url.ts';
import { createAccountStore, watchAccount } from '../../backend/kept-for-account.ts';
import { canvas } from '../../document/store.ts';
import { runDataOfNodes } from '../../queue/node-run-data.ts';
import { buildRunDataExport } from '../../queue/run-data-export.ts';
import { authBackendClient, getSignInIdToken } from '../../session/index.ts';
import { playSuccessCue } from '../../ui/sounds/ui-cues.ts';
import { explainSizeLimit, prepareFeedbackScreenshot } from './screenshots.ts';

export const MOST_ATTACHMENTS = 4;
const SHORTEST_MESSAGE = 10;
/**
 * Used for the file picker, for the check in addImages and, through "as const", for the mediaType
 * type, so a new format is added here once.
 */
export const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp'] as const;
const LATEST_CALLS = 50;
/** The most characters of generation data, for each picture and for all of them together. */
const LONGEST_RUN_DATA = 131_072;
/**
 * How long the confirmation stays, in milliseconds, before the panel closes.
 */
const SENT_MS = 1200;

export interface FeedbackAttachment {
  id: string;
  kind: 'screenshot' | 'node';
  name: string;
  mediaType: (typeof IMAGE_TYPES)[number];
  dataUrl: string;
  size: number;
  nodeId?: string;
  runData?: string;
}

/**
 * The state of an untouched draft. Clearing and a successful send both spread it, so a new field
 * is reset in both places once it is added here.
 */
const EMPTY = {
  message: '',
  attachments: [] as readonly FeedbackAttachment[],
  phase: 'idle' as 'idle' | 'sending' | 'sent',
  error: '',
  /** The number of the picture that is being uploaded. */
  uploading: 1,
};

/** The feedback that is being written. It is kept while the dialog is closed. */
export const useFeedback = createAccountStore(() => ({ ...EMPTY, isOpen: false }));
const { getState, setState } = useFeedback;

export const clearFeedback = () => setState({ ...EMPTY, isOpen: false });
/**
 * Spaces at the ends don't count: "  too slow  " has 8 characters after trimming and can't be
 * sent. Pictures don't make up for a short message.
 */
export const canSend = ({ message, phase }: typeof EMPTY) =>
  phase === 'idle' && message.trim().length >= SHORTEST_MESSAGE;

/** Attaches pictures. With a node, the data of its generations is attached too. */
export async function addImages(files: readonly File[], node?: WorkflowNode) {
  const isSameAccount = watchAccount();
  setState({ error: '' });
  // With 3 attachments held there is room for 1. Of two new pictures the first is still attached,
  // and the error tells why the second is not.
  const room = MOST_ATTACHMENTS - getState().attachments.length;
  const pictures = files.filter(({ type }) => IMAGE_TYPES.some((known) => known === type));
  if (pictures.length < files.length) {
    setState({ error: 'Use PNG, JPEG, or WebP screenshots.' });
  }
  if (pictures.length > room) {
    setState({ error: `You can attach up to ${MOST_ATTACHMENTS} screenshots.` });
  }
  try {
    // The first accepted picture becomes a thumbnail when a node came along, since it stands for
    // that node; the others are treated as screenshots.
    const prepared = await Promise.all(
      pictures
        .slice(0, Math.max(0, room))
        .map((file, index) => prepareFeedbackScreenshot(file, Boolean(node) && index === 0)),
    );
    // The held attachments are read anew, as they may have changed during the scaling. A refusal
    // applies to the whole batch, so none of it is attached.
    const refusal = explainSizeLimit(prepared, getState().attachments);
    if (refusal) throw new Failure(refusal);
    const added = await Promise.all(
      prepared.map((file, index) => readAttachment(file, index === 0 ? node : undefined)),
    );
    if (!isSameAccount()) return;
    // Two calls can overlap and both count the same free room, so the list is cut to the limit
    // once more when it is joined. Pictures with an empty data URL are dropped.
    setState(({ attachments }) => ({
      attachments: [...attachments, ...added.filter(({ dataUrl }) => dataUrl)].slice(
        0,
        MOST_ATTACHMENTS,
      ),
    }));
  } catch (error) {
    if (isSameAccount()) setState({ error: messageOf(error) });
  }
}

/**
 * The node's fields are spread last, so they replace the kind and name of a plain screenshot. The
 * run data is taken now, not when the feedback is sent.
 */
async function readAttachment(file: File, node?: WorkflowNode): Promise<FeedbackAttachment> {
  return {
    id: crypto.randomUUID(),
    kind: 'screenshot',
    name: file.name || 'screenshot.png',
    mediaType: file.type as FeedbackAttachment['mediaType'],
    size: file.size,
    dataUrl: await blobToDataUrl(file),
    ...(node && {
      kind: 'node',
      name: (node.title || file.name).slice(0, 255),
      nodeId: node.id,
      runData: runDataOfNodes([node.id], LONGEST_RUN_DATA),
    }),
  };
}

export const removeAttachment = (id: string) =>
  setState(({ attachments }) => ({ attachments: attachments.filter((one) => one.id !== id) }));

export async function sendFeedback() {
  const { message, attachments } = getState();
  if (!canSend(getState())) return;
  const isSameAccount = watchAccount();
  // Leaving the idle phase before the first await makes canSend refuse a second submit while this
  // one runs.
  setState({ phase: 'sending', error: '', uploading: 1 });
  try {
    const idToken = await getSignInIdToken();
    if (!isSameAccount()) return;
    if (!idToken) throw new Failure('Sign in to send feedback');
    const latest = {
      logs: getApiLogEntries().slice(0, LATEST_CALLS),
      workflowId: canvas.getState().workflowId,
    };
    // The id and size serve the dialog and the size check, so they are left out of what is sent.
    const feedback = {
      message: message.trim(),
      screenshots: attachments.map(({ id: _, size: __, ...attachment }) => attachment),
      diagnostics: buildRunDataExport(latest, LONGEST_RUN_DATA),
    };
    await authBackendClient.sendFeedback(idToken, feedback, (uploading) => {
      if (isSameAccount()) setState({ uploading });
    });
  } catch (error) {
    const trouble = messageOf(error) || 'Could not send feedback';
    // Message and attachments stay in the store, so the user can try again.
    if (isSameAccount()) setState({ phase: 'idle', error: trouble });
    return;
  }
  if (!isSameAccount()) return;
  // Empties the draft but leaves isOpen alone, so the confirmation can be seen.
  setState({ ...EMPTY, phase: 'sent' });
  playSuccessCue();
  setTimeout(() => {
    // A draft that was cleared in the meantime is idle again, and a panel reopened since then must
    // stay open.
    if (getState().phase === 'sent') setState({ phase: 'idle', isOpen: false });
  }, SENT_MS);
}
