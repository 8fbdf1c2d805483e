import { Film, Image as ImageIcon } from 'lucide-react';
import { memo, useState } from 'react';
import { appendCanvasImagePreview } from '../../../shared/canvas-image-preview.ts';
import { titleFromPrompt } from '../../../shared/node-title.ts';
import { isVideoNode } from '../../../shared/workflow-node.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { continueByKeysAt, isLedByKeys } from '../../canvas/focus/card-focus.ts';
import { pointOutNode } from '../../canvas/view/focus.ts';
import { canvas } from '../../document/store.ts';
import { useLiveStatus, useNodeOfJob, useQueueWait } from '../../queue/index.ts';
import { isLive, type QueueJob } from '../../queue/queue-job.ts';
import { formatQueueStageLabel, getQueueJobStage } from '../../queue/queue-stage.ts';
import { describeRun } from '../../queue/run-record.ts';
import { Button } from '../../ui/button.tsx';
import { playClickSound } from '../../ui/sounds/use-sounds.ts';
import { timeOfDay } from '../../ui/time-of-day.ts';
import { useIsNear } from '../../ui/use-is-near.ts';
import styles from './queue-panel.module.css';
import { useLateResult } from './use-late-result.ts';

export const QueueRow = memo(function QueueRow({ job }: { job: QueueJob }) {
  const { follow, isNear } = useIsNear();
  return (
    <li ref={follow} className={styles.item} data-status={job.status}>
      {isNear && <Run job={job} />}
    </li>
  );
});

/** A run of a node with its progress. A click moves the view to the node, and a key the focus too. */
function Run({ job }: { job: QueueJob }) {
  const node = useNodeOfJob(job);
  const live = useLiveStatus(job.nodeId);
  const { reason: wait } = useQueueWait(job.nodeId);
  const late = useLateResult(job);
  if (!node) return null;
  // A waiting job has no record yet: it will use the node's settings at the time when it starts.
  const { record = describeRun(node, canvas.getNodeIndex()) } = job;
  const { title, prompt, model, reason } = record;
  const isVideo = isVideoNode(node);
  // The backend's live status belongs to the newest job of the node, so finished ones show their own.
  const told = isLive(job) ? live : { errorMessage: reason };
  const { stage, tone } = getQueueJobStage(told, job.status);
  const label =
    job.status === 'queued' && wait
      ? `Queued · ${wait}`
      : late.news
        ? `${stage} · ${late.news}`
        : formatQueueStageLabel(told, job.status);
  const thumbnail = isVideo ? record.lastFrame : (record.resultUrl ?? late.url);
  return (
    <>
      <button
        type="button"
        className={styles.row}
        data-tone={tone}
        data-status={job.status}
        data-testid="queue-row"
        onClick={({ currentTarget }) => {
          playClickSound();
          pointOutNode(node.id);
          if (!isLedByKeys()) return;
          // The open panel would keep the keys from the card.
          currentTarget.closest<HTMLElement>('[popover]')?.hidePopover();
          continueByKeysAt(node.id);
        }}
      >
        <Thumbnail key={thumbnail} url={thumbnail} isVideo={isVideo} />
        <span className={styles.words}>
          <span className={styles.name} title={prompt}>
            {/* A series begins with the same words, so nodes without a title show more of theirs. */}
            {title === titleFromPrompt(prompt) ? prompt : title || node.id}
          </span>
          <span className={styles.stage} title={label} data-testid="queue-row-stage">
            {label}
          </span>
        </span>
        {!late.add && (
          <span className={styles.facts}>
            {job.updatedAt && <time dateTime={job.updatedAt}>{timeOfDay(job.updatedAt)}</time>}
            <span>{model}</span>
          </span>
        )}
      </button>
      {late.add && (
        <Button
          testId="queue-row-add"
          className={styles.add}
          aria-label={`Add to node: ${title}`}
          onClick={late.add}
        >
          Add to node
        </Button>
      )}
    </>
  );
}

function Thumbnail({ url, isVideo }: { url: string | undefined; isVideo: boolean }) {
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
