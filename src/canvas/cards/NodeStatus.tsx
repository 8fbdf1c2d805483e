/*
 * Shows a node's state as a small pill, with the number of results after a success and a button
 * that queues a generation. One hook picks the pill from the status, the recovery label, a lost
 * input and missing results, and the order of its checks is their order of precedence. A queued
 * node bypasses that choice and shows why it waits.
 */
import { Images, Plus } from 'lucide-react';
import { trimKindOf } from '../../document/inputs/trim-source.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodeField, useNodes } from '../../document/store.ts';
import { useShownSlot } from '../../document/use-shown-picture.ts';
import { useLiveStatus, useQueueWait } from '../../queue/index.ts';
import { playHoverSound } from '../../ui/sounds/use-sounds.ts';
import { describeError } from '../controls/error-report.ts';
import { queueFrom } from '../controls/generate-from.ts';
import { useLostInput } from '../controls/use-lost-input.ts';
import { useCardChrome } from './card-chrome.ts';
import styles from './node-status.module.css';
import { useRunningLabel } from './running-label.ts';

/** The status above a card's right corner, with the button to generate. */
export function NodeStatus({ id }: { id: string }) {
  const type = useNodeField(id, 'type');
  const status = useNodeField(id, 'status');
  const isTaken = Boolean(useNodeField(id, 'selectedVideoFrameUrl'));
  const isIdle = status === 'idle' || status === 'error';
  // Any status other than idle or error hides the button, and so does a selected video frame, even
  // on an idle image node.
  const canQueue = (type === 'Image' || type === 'Video') && isIdle && !isTaken;
  return (
    <span className={styles.status}>
      <StatusPill id={id} />
      {canQueue && (
        <button
          type="button"
          className={styles.queue}
          title="Queue generation"
          data-testid="node-queue-button"
          onPointerEnter={playHoverSound}
          onClick={({ currentTarget }) => queueFrom(id, currentTarget)}
        >
          <Plus size={12} />
          <span>Queue</span>
        </button>
      )}
    </span>
  );
}

function StatusPill({ id }: { id: string }) {
  const pill = usePill(id);
  const status = useNodeField(id, 'status');
  // The pill has been worked out by now even though a queued node doesn't use it, since hooks must
  // run in the same order on each render.
  if (status === 'queued') return <QueuedPill id={id} />;
  return (
    <>
      {pill && <Pill {...pill} />}
      {status === 'success' && <ResultCount id={id} />}
    </>
  );
}

/** How many results the card has, since it shows only one of them. */
function ResultCount({ id }: { id: string }) {
  // A node without a shown slot counts as 0. Neither 0 nor 1 is shown, so 2 is the first number to
  // appear.
  const { count = 0 } = useShownSlot(id) ?? {};
  if (count < 2) return null;
  return (
    <span className={styles.count} title={`${count} results`}>
      <Images size={12} aria-hidden />
      {count}
    </span>
  );
}

function QueuedPill({ id }: { id: string }) {
  const { reason = 'Waiting in queue' } = useQueueWait(id);
  return <Pill text="Queued" detail={reason} tone="waiting" />;
}

/**
 * The text is cut before each " · ", and the separator stays with the later part: "A · B" becomes
 * "A" and " · B". Without a detail, the tooltip repeats the text.
 */
const Pill = ({ text, detail = text, tone }: PillProps) => (
  <span className={styles.pill} title={detail} data-testid="node-status" data-tone={tone}>
    {text.split(/(?= · )/).map((part) => (
      <span key={part}>{part}</span>
    ))}
  </span>
);

interface PillProps {
  text: string;
  detail?: string;
  tone: 'done' | 'waiting' | 'failed' | 'lost';
}

function usePill(id: string): PillProps | undefined {
  const type = useNodeField(id, 'type');
  const status = useNodeField(id, 'status');
  const recovered = useNodeField(id, 'generationRecoveryLabel');
  const running = useRunningLabel(id);
  const detail = useLiveStatus(id)?.detail;
  const lost = useLostInput(id);
  const missing = useMissingResults(id);

  if (status === 'loading') return { text: running, detail, tone: 'done' };
  // A failure outranks a lost input: with the status "error" this check is passed over and the
  // failure is told below.
  if (status !== 'error' && lost) return { text: 'Input gone', detail: lost.reason, tone: 'lost' };
  if (missing) return missing;
  // Whatever gets past this line has failed or carries a recovery label, so an idle node with
  // neither has no pill.
  if (status !== 'error' && !recovered) return undefined;
  const isCut = type && trimKindOf({ type });
  // The card or its panel tells the reason.
  const ownWork = type === 'Link' ? 'Download failed' : isCut && 'Trim failed';
  // The recovery label comes first, even for a failed node, where only the tone still tells of the
  // failure. Without a label, a failed link reads "Download failed", a failed trim "Trim failed"
  // and other nodes "Failed".
  return {
    text: recovered || ownWork || 'Failed',
    tone: status === 'error' ? 'failed' : 'done',
  };
}

/** Whether some of the ordered results are missing, unless the open panel says so. */
function useMissingResults(id: string): PillProps | undefined {
  const detail = useNodes((nodes) => {
    const node = indexNodes(nodes).get(id);
    // A success that still has an error message counts as incomplete; a node with the status
    // "error" is left to the checks in `usePill`.
    return node?.status === 'success' && node.errorMessage ? describeError(node) : undefined;
  });
  const isToldInPanel = useCardChrome(id) === 'panel';
  return detail && !isToldInPanel ? { text: 'Some missing', detail, tone: 'failed' } : undefined;
}
