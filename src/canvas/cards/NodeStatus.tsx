import { Plus } from 'lucide-react';
import { queueNode, useLiveStatus } from '../../generation/generate-node.ts';
import { summarizeGenerationError } from '../../generation/generation-error.ts';
import { formatQueueStageLabel } from '../../generation/queue-stage.ts';
import { playHoverSound } from '../../ui/sounds/use-sounds.ts';
import { useNodeField } from '../store.ts';
import styles from './node-status.module.css';

/** Above the card's right corner: how the node is doing, and the way to start it. */
export function NodeStatus({ id }: { id: string }) {
  const type = useNodeField(id, 'type');
  const status = useNodeField(id, 'status');
  const isTaken = Boolean(useNodeField(id, 'selectedVideoFrameUrl'));
  const isIdle = status === 'idle' || status === 'error';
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
          onPointerDown={(event) => event.stopPropagation()}
          onPointerEnter={playHoverSound}
          onClick={() => queueNode(id)}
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
  if (!pill) return null;
  return (
    <span
      className={styles.pill}
      title={pill.detail ?? pill.text}
      data-testid="node-status"
      data-tone={pill.tone}
    >
      <span>{pill.text}</span>
    </span>
  );
}

interface Pill {
  text: string;
  detail?: string;
  tone: 'done' | 'waiting' | 'failed';
}

function usePill(id: string): Pill | undefined {
  const status = useNodeField(id, 'status');
  const recovered = useNodeField(id, 'generationRecoveryLabel');
  const errorMessage = useNodeField(id, 'errorMessage');
  const providerId = useNodeField(id, 'generationErrorDetails')?.providerId;
  const live = useLiveStatus(id);

  if (status === 'loading') {
    return { text: formatQueueStageLabel(live, 'running'), detail: live?.detail, tone: 'done' };
  }
  if (status === 'queued') {
    return { text: 'Queued', detail: 'Waiting in queue', tone: 'waiting' };
  }
  if (status !== 'error' && !recovered) return undefined;
  return {
    text: recovered || summarizeGenerationError(errorMessage, providerId),
    tone: status === 'error' ? 'failed' : 'done',
  };
}
