/*
 * Renders the card body of a sound trim node, either as a plain player or, while `isEditing`
 * holds, as an editor for the range. The card creates one `useTrimming` object and hands it to the
 * button, the editor and the length field, so they all work on the same range and typed text. The
 * audio element reports its length through `mediaProps`, which sets the duration and the fitted
 * range; until then the duration is 0 and the editor's controls are disabled. A drag on the strip
 * goes through `move` into that range, and the node gets it only when `finish` makes the cut.
 */
import { AudioLines } from 'lucide-react';
import { useIsAtWork, useNodeField } from '../../../document/store.ts';
import { isAppAudioMuted, useAppAudioMode } from '../../../ui/sounds/audio-mode.ts';
import audioStyles from '../audio-content.module.css';
import { CardBody } from '../CardBody.tsx';
import { GenerationFailure } from '../GenerationFailure.tsx';
import { NodeLoader } from '../NodeLoader.tsx';
import { NodeSound } from '../NodeSound.tsx';
import { useSoundPeaks } from '../sound-peaks.ts';
import { Waveform } from '../Waveform.tsx';
import { PlayButton } from './PlayButton.tsx';
import { RangeStrip } from './RangeStrip.tsx';
import { TrimButton } from './TrimButton.tsx';
import { TrimTrouble } from './TrimTrouble.tsx';
import styles from './trim.module.css';
import { exactClockText } from './trim-range.ts';
import { useRangePlayer } from './use-range-player.ts';
import { type Trimming, useTrimming } from './use-trimming.ts';

/** A trimmed sound, and the editor for its range. */
export function AudioTrimContent({ id }: { id: string }) {
  const trimming = useTrimming(id);
  const { isConnected, sourceUrl, isEditing, leaveByKey } = trimming;
  const cutUrl = useNodeField(id, 'resultUrl');
  // A finished cut wins over the source, so the card plays its result. The editor takes
  // `sourceUrl` instead, because the range counts the seconds of the whole recording.
  const url = cutUrl ?? sourceUrl;
  const prompt = useNodeField(id, 'prompt');
  // With `||` an empty title also falls through to the prompt, which `??` would not do.
  const title = useNodeField(id, 'title') || prompt || 'Audio';
  const hasFailed = useNodeField(id, 'status') === 'error';
  const isWorking = useIsAtWork(id);
  return (
    <CardBody id={id} onKeyDown={leaveByKey}>
      <div className={audioStyles.audio}>
        <div className={audioStyles.header}>
          <AudioLines size={15} />
          <span title={title}>{title}</span>
          {url && !cutUrl && !isEditing && <small className={styles.uncut}>Not trimmed yet</small>}
          <TrimButton id={id} trimming={trimming} />
        </div>
        {!url && (
          <div className={audioStyles.empty} data-failed={hasFailed || undefined}>
            <AudioLines size={40} strokeWidth={1} />
            <span>{isConnected ? 'Waiting for input...' : 'Connect an Audio node'}</span>
          </div>
        )}
        {isEditing && sourceUrl ? (
          <AudioTrimEditor
            key={sourceUrl}
            id={id}
            sourceUrl={sourceUrl}
            title={title}
            trimming={trimming}
          />
        ) : (
          url && <NodeSound id={id} url={url} title={title} />
        )}
      </div>
      {hasFailed && !isEditing && <GenerationFailure id={id} isOverPicture={Boolean(url)} />}
      {isWorking && <NodeLoader id={id} />}
    </CardBody>
  );
}

interface AudioTrimEditorProps {
  id: string;
  sourceUrl: string;
  title: string;
  trimming: Trimming;
}

function AudioTrimEditor({ id, sourceUrl, title, trimming }: AudioTrimEditorProps) {
  const { range, duration } = trimming;
  // `line` goes on the outer element: the hook writes `--progress` there, and the playhead in the
  // strip inherits it.
  const { line, isPlaying, toggle, move, mediaProps } = useRangePlayer<HTMLAudioElement>(
    id,
    trimming,
  );
  // The peaks come from the source, so they span the same length as the strip. Placeholder peaks
  // show at once, and `hasFailed` is true only after decoding has ended without peaks, so a
  // pending sound isn't marked as a guess.
  const { peaks, hasFailed } = useSoundPeaks(sourceUrl, title);
  const isMuted = isAppAudioMuted(useAppAudioMode());
  const isDisabled = useIsAtWork(id) || duration === 0;
  return (
    <div ref={line} className={styles.sound} data-testid="audio-trim-editor">
      <audio {...mediaProps} muted={isMuted} preload="metadata" />
      <TrimTrouble id={id} />
      <RangeStrip canSlip range={range} duration={duration} isDisabled={isDisabled} onMove={move}>
        <Waveform peaks={peaks} isGuess={hasFailed} label="Audio trim waveform" />
      </RangeStrip>
      <div className={styles.times} onPointerDown={(event) => event.stopPropagation()}>
        <PlayButton isPlaying={isPlaying} isDisabled={isDisabled} onPress={toggle} />
        <span>{exactClockText(range.start)}</span>
        <LengthField trimming={trimming} isDisabled={isDisabled} />
        <span>{exactClockText(range.end)}</span>
      </div>
    </div>
  );
}

/** Another length moves the range's end, so the focus goes to the handle there. */
const focusEnd = (field: HTMLElement) =>
  field
    .closest('[data-testid="audio-trim-editor"]')
    ?.querySelector<HTMLElement>('[data-testid="trim-end"]')
    ?.focus();

/** The field for the range's length. A new length moves the end of the range. */
function LengthField({ trimming, isDisabled }: { trimming: Trimming; isDisabled: boolean }) {
  // `typedLength` is undefined while nobody types, and the field then shows the range's length.
  // For 3 to 5 s it reads "2.00"; typing "1.5" leaves the range alone until the blur, when
  // `takeTypedLength` makes it 3 to 4.5 s.
  const { range, typedLength, typeLength, takeTypedLength } = trimming;
  return (
    <input
      className={styles.length}
      aria-label="Trim duration"
      data-testid="trim-duration"
      inputMode="decimal"
      value={typedLength ?? (range.end - range.start).toFixed(2)}
      disabled={isDisabled}
      onFocus={({ currentTarget }) => currentTarget.select()}
      onDoubleClick={({ currentTarget }) => currentTarget.select()}
      onChange={({ currentTarget }) => typeLength(currentTarget.value)}
      onKeyDown={(event) => {
        // The first Escape restores the field's text; the next one closes the editor.
        if (event.key === 'Escape' && typedLength === undefined) return;
        // Keys typed here must not reach the card's `leaveByKey`, which would close the editor on
        // the same Escape.
        event.stopPropagation();
        // Without typed text, the later blur takes the range as it was.
        if (event.key === 'Escape') typeLength(undefined);
        // Enter applies nothing by itself: moving the focus blurs the field, and `onBlur` takes
        // the typed length.
        if (event.key === 'Enter') focusEnd(event.currentTarget);
      }}
      onBlur={takeTypedLength}
    />
  );
}
