/*
 * Draws one queue job as a row with its node's picture, title and stage, and moves the canvas view
 * to the node on a click. The job gives the nodeId and its own status; the rest is looked up from
 * the node and its live status. The stage's words and its tone come from the same two values, so
 * they tell of the same moment.
 */
import { Film, Image as ImageIcon } from 'lucide-react';
import { useState } from 'react';
import { appendCanvasImagePreview } from '../../shared/canvas-image-preview.ts';
import { createNodeDisplayTitle } from '../../shared/node-title.ts';
import { isVideoNode, type WorkflowNode } from '../../shared/workflow-node.ts';
import { resolveMediaUrl } from '../backend/media-url.ts';
import { getNodeStillUrl } from '../canvas/model/node-media.ts';
import { useNode } from '../canvas/store.ts';
import { focusCanvasNode } from '../canvas/view/focus.ts';
import { useLiveStatus } from '../generation/generate-node.ts';
import { formatQueueStageLabel, getQueueJobStage } from '../generation/queue-stage.ts';
import { playClickSound } from '../ui/sounds/use-sounds.ts';
import { isLive, type QueueJob } from './queue-job.ts';
import styles from './queue-panel.module.css';

/** One job with its node and how far it is; a click takes the view there. */
export function QueueRow({ job }: { job: QueueJob }) {
  const node = useNode(job.nodeId);
  const live = useLiveStatus(job.nodeId);
  // A job can outlast its node, and then there is nothing to name or to focus. The hooks stand
  // above this return because React needs them in the same order at each render.
  if (!node) return null;
  // What the backend says now is about the newest job of the node.
  const told = isLive(job) ? live : job.status === 'failed' ? failureOf(node) : undefined;
  const label = formatQueueStageLabel(told, job.status);
  const thumbnail = getNodeStillUrl(node);
  return (
    <li>
      <button
        type="button"
        className={styles.row}
        data-tone={getQueueJobStage(told, job.status).tone}
        data-testid="queue-row"
        onClick={() => {
          playClickSound();
          focusCanvasNode(node.id);
        }}
      >
        <Thumbnail key={thumbnail} url={thumbnail} isVideo={isVideoNode(node)} />
        <span className={styles.words}>
          <span className={styles.name}>{createNodeDisplayTitle(node) || node.id}</span>
          <span className={styles.stage} title={label}>
            {label}
          </span>
        </span>
      </button>
    </li>
  );
}

/**
 * The node may have moved on since the job failed. Without an error on it, the label rests on the
 * job's status alone.
 */
const failureOf = ({ status, errorMessage }: WorkflowNode) =>
  status === 'error' ? { errorMessage } : undefined;

function Thumbnail({ url, isVideo }: { url: string | undefined; isVideo: boolean }) {
  // Holds for one address: the row passes the url as the key, so a new picture mounts a new
  // Thumbnail and is tried afresh.
  const [isLost, setLost] = useState(false);
  if (!url || isLost) {
    const Icon = isVideo ? Film : ImageIcon;
    return (
      <span className={styles.thumbnail}>
        <Icon size={16} />
      </span>
    );
  }
  return (
    <img
      className={styles.thumbnail}
      src={appendCanvasImagePreview(resolveMediaUrl(url), 256)}
      alt=""
      draggable={false}
      onError={() => setLost(true)}
    />
  );
}
