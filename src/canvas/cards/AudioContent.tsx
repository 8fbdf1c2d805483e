import { AudioLines, Type } from 'lucide-react';
import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { Button } from '../../ui/button.tsx';
import { isModalOpen, isTextEntryTarget } from '../../ui/key-target.ts';
import { isAppAudioMuted, useAudioMode } from '../../ui/sounds/audio-mode.ts';
import { fillAudio } from '../actions/fill-audio.ts';
import { canvas, useNodeField, useScene } from '../store.ts';
import styles from './audio-content.module.css';
import { CardBody } from './CardBody.tsx';
import { MediaHoverCursor } from './MediaHoverCursor.tsx';
import { useMediaHover } from './media-hover.ts';
import { useMediaSlot } from './media-slots.ts';
import { useSoundPeaks } from './sound-peaks.ts';
import { Waveform } from './Waveform.tsx';

/** A sound: its shape and a player, or the way to choose one. */
export function AudioContent({ id }: { id: string }) {
  const url = useNodeField(id, 'resultUrl');
  const prompt = useNodeField(id, 'prompt');
  const title = useNodeField(id, 'title') || prompt || 'Audio';
  const isTranscript = useNodeField(id, 'audioViewMode') === 'transcription';
  const audioViewMode = isTranscript ? 'waveform' : 'transcription';
  return (
    <CardBody id={id}>
      <div className={styles.audio}>
        <header>
          <span>{title}</span>
          {url && (
            <button
              type="button"
              aria-label="Toggle transcription mode"
              title="Transcription"
              aria-pressed={isTranscript}
              data-testid="audio-transcription-toggle"
              onPointerDown={(event) => event.stopPropagation()}
              onClick={() => canvas.edit({ kind: 'patch', id, patch: { audioViewMode } })}
            >
              <Type size={13} />
            </button>
          )}
        </header>
        {url ? (
          <Sound key={url} id={id} url={url} title={title} isTranscript={isTranscript} />
        ) : (
          <EmptySound id={id} />
        )}
      </div>
    </CardBody>
  );
}

interface SoundProps {
  id: string;
  url: string;
  title: string;
  isTranscript: boolean;
}

function Sound({ id, url, title, isTranscript }: SoundProps) {
  const audio = useRef<HTMLAudioElement>(null);
  const waveform = useRef<SVGSVGElement>(null);
  const { peaks, hasFailed } = useSoundPeaks(url, title);
  const isMuted = isAppAudioMuted(useAudioMode());
  const isAlone = useScene(
    ({ selectedNodeIds }) => selectedNodeIds.length === 1 && selectedNodeIds[0] === id,
  );
  const slot = useMediaSlot(id, isAlone);
  const showProgress = useCallback((share?: number) => {
    const { currentTime = 0, duration = 0 } = audio.current ?? {};
    const heard = share ?? (duration > 0 ? currentTime / duration : 0);
    waveform.current?.style.setProperty('--progress', String(heard));
  }, []);
  const { isWaiting, handlers } = useMediaHover(id, {
    canStart() {
      if (isAlone) return false;
      slot.open();
      return true;
    },
    start() {
      if (!audio.current) return;
      audio.current.currentTime = 0;
      audio.current.play().catch(() => {});
    },
    stop() {
      if (!audio.current || isAlone) return;
      audio.current.pause();
      audio.current.currentTime = 0;
      showProgress(0);
    },
  });
  useSpaceKey(audio, isAlone);

  return (
    <div
      className={`${styles.sound} ${isWaiting ? 'media-hover-target-waiting' : ''}`}
      data-selected={isAlone || undefined}
      {...handlers}
    >
      {isTranscript ? (
        <div className={styles.transcript}>No transcript yet</div>
      ) : (
        <Waveform ref={waveform} peaks={peaks} isGuess={hasFailed} />
      )}
      {slot.isOpen && (
        <audio
          ref={audio}
          src={resolveMediaUrl(url)}
          controls
          muted={isMuted}
          preload="metadata"
          data-testid="audio-player"
          onPointerDown={(event) => event.stopPropagation()}
          onLoadedMetadata={() => showProgress()}
          onTimeUpdate={() => showProgress()}
          onEnded={() => showProgress(1)}
        />
      )}
      <MediaHoverCursor owner={id} />
    </div>
  );
}

/** Space starts and stops the selected sound, unless it is written somewhere. */
function useSpaceKey(audio: RefObject<HTMLAudioElement | null>, isListening: boolean) {
  useEffect(() => {
    if (!isListening) return;
    const toggle = (event: KeyboardEvent) => {
      const player = audio.current;
      if (event.key !== ' ' || !player || isModalOpen()) return;
      if (isTextEntryTarget(event.target)) return;
      // The player and buttons have the key for themselves.
      if ((event.target as Element).closest('audio, button, select')) return;
      event.preventDefault();
      if (player.paused) player.play().catch(() => {});
      else player.pause();
    };
    window.addEventListener('keydown', toggle);
    return () => window.removeEventListener('keydown', toggle);
  }, [audio, isListening]);
}

function EmptySound({ id }: { id: string }) {
  const chooser = useRef<HTMLInputElement>(null);
  const [trouble, setTrouble] = useState<string>();
  return (
    <div className={styles.empty}>
      <AudioLines size={40} strokeWidth={1} />
      {trouble ? <span role="alert">{trouble}</span> : <span>Audio</span>}
      <Button
        testId="audio-choose-file"
        onPointerDown={(event) => event.stopPropagation()}
        onClick={() => chooser.current?.click()}
      >
        Choose a file
      </Button>
      <input
        ref={chooser}
        type="file"
        accept="audio/*"
        hidden
        data-testid="audio-file"
        onChange={async ({ currentTarget }) => {
          const [file] = currentTarget.files ?? [];
          currentTarget.value = '';
          if (file) setTrouble(await fillAudio(id, file));
        }}
      />
    </div>
  );
}
