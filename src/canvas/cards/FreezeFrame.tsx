/*
 * Shows one frame of a source video as a picture and, while it is being edited, a picker in its
 * place. The picker seeks a muted video by slider or arrow keys and keeps the chosen time in its
 * own state. "Done" extracts the still and patches the node with it; leaving the picker otherwise
 * stores just the moment through `selectVideoFrame`. The node's fields then feed the picture
 * again.
 */
import { Snowflake } from 'lucide-react';
import { type CSSProperties, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { sentenceOf } from '../../../shared/failure-text.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { selectVideoFrame } from '../../document/results/video-moment.ts';
import { canvas, useIsAtWork, useNodeField } from '../../document/store.ts';
import { useShownPicture } from '../../document/use-shown-picture.ts';
import { findLength, frameTime } from '../../generation/video-frames.ts';
import { takeVideoStill } from '../../queue/index.ts';
import { ARROWS } from '../../ui/arrow-keys.ts';
import { Button } from '../../ui/button.tsx';
import { CardBody } from './CardBody.tsx';
import { clockText } from './clock-text.ts';
import styles from './freeze-frame.module.css';
import { GenerationFailure } from './GenerationFailure.tsx';
import { NodeLoader } from './NodeLoader.tsx';
import { NodePicture } from './NodePicture.tsx';
import { useLeaving } from './use-leaving.ts';

interface FreezeFrameProps {
  id: string;
  /** The id of the video node that the frame is taken from. */
  sourceId: string;
}

/** One frame of a clip as a picture, with a slider to choose another frame. */
export function FreezeFrame({ id, sourceId }: FreezeFrameProps) {
  const videoUrl = useNodeField(sourceId, 'resultUrl') ?? '';
  const time = useNodeField(id, 'selectedVideoFrameTime') ?? 0;
  const hasFailed = useNodeField(id, 'status') === 'error';
  const isWorking = useIsAtWork(id);
  const frameUrl = useShownPicture(id)?.url;
  // Names the clip and the time that an edit started from. The picker is open only while this
  // still matches, so a new clip or a newly stored time closes it without an effect.
  const edited = `${videoUrl} ${time}`;
  // Holds the key of the edit rather than a boolean. A stale key from an earlier clip or time
  // simply doesn't match.
  const [editing, setEditing] = useState<string>();
  const isEditing = editing === edited;

  return (
    <CardBody id={id}>
      {isEditing ? (
        <MomentPicker
          id={id}
          sourceId={sourceId}
          videoUrl={videoUrl}
          startTime={time}
          onDone={() => setEditing(undefined)}
        />
      ) : (
        <div className={styles.frame} data-testid="freeze-frame">
          {frameUrl && <NodePicture id={id} url={frameUrl} alt="Freeze frame" />}
          <span className={styles.mark}>
            <Snowflake size={12} />
            Freeze Frame
          </span>
          <Button
            testId="freeze-frame-edit"
            className={styles.edit}
            onClick={() => {
              // Editing also makes this card the only selected one.
              canvas.select([id]);
              setEditing(edited);
            }}
          >
            Edit
          </Button>
        </div>
      )}
      {hasFailed && !isEditing && <GenerationFailure id={id} isOverPicture={Boolean(frameUrl)} />}
      {isWorking && <NodeLoader id={id} />}
    </CardBody>
  );
}

const UNPLAYABLE =
  "This clip can't be played here, so it has no frame to choose. Save it as MP4 and add it again.";

/** How far an arrow key goes. Most clips have 24 to 30 pictures a second, and none is left out. */
const FRAME_SECONDS = 1 / 30;

interface MomentPickerProps extends FreezeFrameProps {
  videoUrl: string;
  startTime: number;
  onDone(): void;
}

function MomentPicker({ id, sourceId, videoUrl, startTime, onDone }: MomentPickerProps) {
  const video = useRef<HTMLVideoElement>(null);
  const done = useRef<HTMLButtonElement>(null);
  // It takes the place of the button that was pressed.
  useEffect(() => done.current?.focus({ preventScroll: true }), []);
  const [time, setTime] = useState(startTime);
  const [duration, setDuration] = useState(0);
  const [isSaving, setSaving] = useState(false);
  const [trouble, setTrouble] = useState('');

  // The slider and the video move together. The state is set even when the video element isn't
  // there.
  const seek = (seconds: number) => {
    setTime(seconds);
    if (video.current) video.current.currentTime = seconds;
  };
  async function save() {
    setSaving(true);
    setTrouble('');
    try {
      // The still is taken at the slider's time from the clip's address, not copied from the video
      // element on the screen.
      const still = await takeVideoStill(videoUrl, time);
      // The stored time is the one reported with the still, which need not equal the slider's. The
      // picture, its time and its source go into one patch, so they can't get out of step.
      const patch = {
        selectedVideoFrameUrl: still.url,
        selectedVideoFrameTime: still.seconds,
        selectedVideoFrameSourceNodeId: sourceId,
        resultAspectRatio: canvas.getNode(sourceId)?.resultAspectRatio,
        isUploadedAsset: false,
      };
      canvas.edit({ kind: 'patch', id, patch });
      onDone();
    } catch (error) {
      console.error('Failed to extract selected video frame:', error);
      setTrouble(sentenceOf(error));
      // Only a failure ends the saving state here, so that the picker stays open for another try.
      // After a success, `onDone` takes the picker away.
      setSaving(false);
    }
  }

  const seekByKey = (event: KeyboardEvent) => {
    // Keys pressed on the slider don't reach handlers further up, even those that the slider
    // itself doesn't use.
    event.stopPropagation();
    const arrow = ARROWS[event.key];
    if (!arrow) return;
    // Otherwise the range input would also move by its own step of 0.01.
    event.preventDefault();
    // Subtracting y makes an arrow with a negative y go forward. With Shift the step is a whole
    // second: from 2 s in a clip of 2.5 s, x = 1 asks for 3 s and is clamped to 2.5 s.
    const step = (arrow.x - arrow.y) * (event.shiftKey ? 1 : FRAME_SECONDS);
    seek(clamp(time + step, 0, duration));
  };

  // Whoever goes on elsewhere uses the moment that they have just set. What is made from it waits until its
  // picture is there.
  useLeaving(id, () => {
    // An untouched time needs no edit, and a save under way writes its own patch.
    if (time === startTime || isSaving) return;
    // A function instead of a fixed patch, so the change is worked out from the node that the edit
    // hands over.
    const patch = (image: WorkflowNode) => selectVideoFrame(image, sourceId, time);
    canvas.edit({ kind: 'patch', id, patch });
  });

  return (
    <div className={styles.frame} data-testid="freeze-frame-picker">
      <video
        ref={video}
        src={resolveMediaUrl(videoUrl)}
        muted
        playsInline
        preload="auto"
        onError={() => setTrouble(UNPLAYABLE)}
        onLoadedMetadata={async ({ currentTarget }) => {
          // Until the length is known, `duration` is 0 and the slider stays disabled.
          const length = await findLength(currentTarget);
          setDuration(length);
          // Moves to the starting moment through `frameTime`, which takes the clip's length into
          // account.
          seek(frameTime(startTime, length));
        }}
      />
      {trouble && (
        <p className={styles.trouble} role="alert" data-testid="freeze-frame-trouble">
          {trouble}
        </p>
      )}
      <Button
        ref={done}
        testId="freeze-frame-done"
        className={styles.edit}
        disabled={isSaving}
        onClick={save}
      >
        {isSaving ? 'Saving...' : 'Done'}
      </Button>
      <div className={styles.line} onPointerDown={(event) => event.stopPropagation()}>
        <span>{clockText(time)}</span>
        <input
          type="range"
          className={styles.moment}
          aria-label="Moment"
          data-testid="freeze-frame-time"
          min={0}
          max={Math.max(duration, 0.01)}
          step={0.01}
          value={time}
          aria-valuetext={`${time.toFixed(1)} s`}
          style={{ '--share': `${(100 * time) / Math.max(duration, 0.01)}%` } as CSSProperties}
          disabled={isSaving || duration === 0}
          onChange={(event) => seek(event.target.valueAsNumber)}
          onKeyDown={seekByKey}
        />
        <span>{clockText(duration)}</span>
      </div>
    </div>
  );
}
