/*
 * Renders the card body of a clip trim node: a message while there is no clip, the clip itself, or
 * the range editor over a film strip. The card creates one `useTrimming` object and shares it with
 * the button and the editor, so Done cuts the range that the handles have set. In the editor the
 * video reports its length through `mediaProps`, which enables the controls, and moving a handle
 * sets the range and seeks the video to that time. The pictures of the film strip load separately,
 * and the controls don't wait for them.
 */
import { Scissors } from 'lucide-react';
import { useIsAtWork, useNodeField } from '../../../document/store.ts';
import { isVideoAudioMuted, useAppAudioMode } from '../../../ui/sounds/audio-mode.ts';
import { CardBody } from '../CardBody.tsx';
import cardStyles from '../card.module.css';
import { clockText } from '../clock-text.ts';
import { GenerationFailure } from '../GenerationFailure.tsx';
import { NodeClip } from '../NodeClip.tsx';
import { NodeLoader } from '../NodeLoader.tsx';
import { PlayButton } from './PlayButton.tsx';
import { RangeStrip } from './RangeStrip.tsx';
import { TrimButton } from './TrimButton.tsx';
import { TrimTrouble } from './TrimTrouble.tsx';
import styles from './trim.module.css';
import { useFilmStrip } from './use-film-strip.ts';
import { useRangePlayer } from './use-range-player.ts';
import { type Trimming, useTrimming } from './use-trimming.ts';

/** A trimmed clip, and the editor for its range. */
export function VideoTrimContent({ id }: { id: string }) {
  const trimming = useTrimming(id);
  const { isConnected, sourceUrl, sourceFrame, isEditing, leaveByKey } = trimming;
  const cutUrl = useNodeField(id, 'resultUrl');
  // Where the uncut source rests. A finished cut has its own time, so it rests at 0: with a
  // `trimStart` of 3, the source rests at 3 s and its cut at 0.
  const trimStart = useNodeField(id, 'trimStart') ?? 0;
  const hasFailed = useNodeField(id, 'status') === 'error';
  const isWorking = useIsAtWork(id);
  // The source stands in until there is a cut. `NodeClip` has this URL as its key, so it mounts
  // anew when the cut replaces the source, and the source's still picture is not passed along with
  // a cut.
  const url = cutUrl ?? sourceUrl;
  return (
    <CardBody id={id} onKeyDown={leaveByKey}>
      {!url && (
        <div className={styles.empty}>
          <Scissors size={32} strokeWidth={1} />
          <strong>{isConnected ? 'Waiting for input...' : 'Connect a Video node'}</strong>
          {!isConnected && <span>Use Trim from a video connector</span>}
        </div>
      )}
      {isEditing && sourceUrl ? (
        <VideoTrimEditor key={sourceUrl} id={id} sourceUrl={sourceUrl} trimming={trimming} />
      ) : (
        url && (
          <NodeClip
            key={url}
            id={id}
            url={url}
            still={cutUrl ? undefined : sourceFrame}
            restsAt={cutUrl ? 0 : trimStart}
          />
        )
      )}
      {url && (
        <div
          className={styles.marks}
          data-finished={(!isEditing && cutUrl !== undefined) || undefined}
        >
          <span className={cardStyles.badge}>
            <Scissors size={12} />
            {cutUrl || isEditing ? 'Trim' : 'Not trimmed yet'}
          </span>
          <TrimButton id={id} trimming={trimming} isOverPicture />
        </div>
      )}
      {hasFailed && !isEditing && <GenerationFailure id={id} isOverPicture={Boolean(url)} />}
      {isWorking && <NodeLoader id={id} />}
    </CardBody>
  );
}

interface VideoTrimEditorProps {
  id: string;
  sourceUrl: string;
  trimming: Trimming;
}

/**
 * Without `canSlip` only the two ends can be moved here, not the whole range. The source's URL is
 * the key, so another source gets a new video element and an empty film strip.
 */
function VideoTrimEditor({ id, sourceUrl, trimming }: VideoTrimEditorProps) {
  const { range, duration } = trimming;
  // `line` goes on the panel around the strip, where the playhead inherits the `--progress` that
  // the player writes.
  const { line, isPlaying, toggle, move, mediaProps } = useRangePlayer<HTMLVideoElement>(
    id,
    trimming,
  );
  // The list is empty until all pictures are there, and stays empty if taking them fails.
  const frames = useFilmStrip(sourceUrl);
  const isMuted = isVideoAudioMuted(useAppAudioMode());
  // The range must not change under a running cut, and with a duration of 0 there is no length to
  // place a handle on.
  const isDisabled = useIsAtWork(id) || duration === 0;
  return (
    <div className={styles.film} data-testid="video-trim-editor">
      <video {...mediaProps} muted={isMuted} playsInline preload="auto" />
      <div ref={line} className={styles.panel}>
        <TrimTrouble id={id} />
        <RangeStrip range={range} duration={duration} isDisabled={isDisabled} onMove={move}>
          <div className={styles.frames}>
            {frames.length === 0 && <span>Loading timeline</span>}
            {frames.map((frame, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: two moments of a clip may look the same
              <img key={place} src={frame} alt="" draggable={false} />
            ))}
          </div>
        </RangeStrip>
        <div className={styles.times} onPointerDown={(event) => event.stopPropagation()}>
          <PlayButton isPlaying={isPlaying} isDisabled={isDisabled} onPress={toggle} />
          <span>{clockText(range.start)}</span>
          <span>{clockText(range.end - range.start)}</span>
          <span>{clockText(range.end)}</span>
        </div>
      </div>
    </div>
  );
}
