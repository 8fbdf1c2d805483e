/*
 * Draws a sound's waveform and plays the sound, started by hovering over the card or with the
 * player's own controls. A new url mounts a new player, so neither progress nor flags carry over
 * from the old sound. The audio element exists only while the media slot is open, which is why the
 * callbacks check its ref. Its time events write the played share straight into a CSS property of
 * the waveform, without rendering. Two refs remember whether and when hovering began the playback,
 * which decides what leaving, deselecting or an early pause does.
 */
import { useCallback, useEffect, useRef } from 'react';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { canvas, isOnlySelected, useScene } from '../../document/store.ts';
import player from '../../ui/player.module.css';
import { givingKeysBack } from '../../ui/player-keys.ts';
import { isAppAudioMuted, useAppAudioMode } from '../../ui/sounds/audio-mode.ts';
import { togglePlay } from '../../ui/toggle-play.ts';
import { giveKeysTo } from '../focus/card-focus.ts';
import styles from './audio-content.module.css';
import { LostMedia } from './LostMedia.tsx';
import { MediaHoverCursor } from './MediaHoverCursor.tsx';
import { useMediaHover } from './media-hover.ts';
import { useMediaSlot } from './media-slots.ts';
import { useSoundPeaks } from './sound-peaks.ts';
import { useSpaceKey } from './use-space-key.ts';
import { Waveform } from './Waveform.tsx';

/** Whoever presses "Play" sooner after a sound has begun under the pointer meant to start it, not to stop it. */
const REACTION_MS = 500;

interface NodeSoundProps {
  id: string;
  url: string;
  title: string;
  isTranscript?: boolean;
}

/** A sound's waveform and player. */
export const NodeSound = (props: NodeSoundProps) =>
  resolveMediaUrl(props.url) ? (
    <Sound key={props.url} {...props} />
  ) : (
    <LostMedia id={props.id} what="sound" url={props.url} />
  );

function Sound({ id, url, title, isTranscript }: NodeSoundProps) {
  const audio = useRef<HTMLAudioElement>(null);
  const waveform = useRef<SVGSVGElement>(null);
  const { peaks, hasFailed } = useSoundPeaks(url, title);
  const isMuted = isAppAudioMuted(useAppAudioMode());
  const isAlone = useScene((state) => isOnlySelected(state, id));
  const slot = useMediaSlot(id, isAlone);
  // Without a share, it is worked out from the element: 3 of 12 seconds give 0.25. Before the
  // metadata has loaded the duration is NaN, which fails the comparison, so the share is 0 and NaN
  // never reaches the style.
  const showProgress = useCallback((share?: number) => {
    const { currentTime = 0, duration = 0 } = audio.current ?? {};
    const heard = share ?? (duration > 0 ? currentTime / duration : 0);
    waveform.current?.style.setProperty('--progress', String(heard));
  }, []);
  // This and the start time are refs, because only callbacks read them and a change needs no
  // render.
  const isStartedByHover = useRef(false);
  const startedAt = useRef(0);
  const rewind = useCallback(() => {
    if (!audio.current) return;
    audio.current.pause();
    audio.current.currentTime = 0;
    showProgress(0);
  }, [showProgress]);
  // Without this, a sound whose card was clicked while it played would go on with its player hidden.
  useEffect(() => {
    if (!isAlone && isStartedByHover.current) rewind();
  }, [isAlone, rewind]);
  const { isWaiting, handlers } = useMediaHover(id, {
    isMuted,
    // Hovering leaves alone a card that is the only one selected and a sound that already plays.
    // With no audio element yet, `paused` is undefined, not false, so the check passes and the
    // slot is opened to make room for the player that `start` needs.
    canStart() {
      if (isAlone || audio.current?.paused === false) return false;
      slot.open();
      return true;
    },
    start() {
      if (!audio.current) return;
      isStartedByHover.current = true;
      startedAt.current = performance.now();
      audio.current.currentTime = 0;
      // The browser may refuse to play, for example before the person has interacted with the
      // page; the catch keeps that from becoming an unhandled rejection.
      audio.current.play().catch(() => {});
    },
    // Leaving rewinds what hovering began, and also a sound that is paused, but not one that was
    // started in the player.
    stop() {
      // Somebody may be listening to it.
      if (!isAlone && (isStartedByHover.current || audio.current?.paused)) rewind();
    },
  });
  useSpaceKey(isAlone, () => togglePlay(audio.current));
  /** As its card is selected by this, what somebody starts with the player goes on when the pointer leaves. */
  const pressPlayer = (pressed: HTMLMediaElement) => {
    // The player stops its pointerdown from bubbling, so the handler on the surrounding element
    // has to be called by hand.
    handlers.onPointerDown();
    if (!isAlone) canvas.select([id]);
    giveKeysTo(pressed);
  };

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
          className={`${styles.player} ${player.sound}`}
          controlsList="nodownload noplaybackrate noremoteplayback"
          src={resolveMediaUrl(url)}
          controls
          muted={isMuted}
          preload="metadata"
          aria-label="Sound"
          data-testid="audio-player"
          onFocus={givingKeysBack(pressPlayer)}
          onPointerDown={(event) => event.stopPropagation()}
          onLoadedMetadata={() => showProgress()}
          onTimeUpdate={() => showProgress()}
          onPlay={() => slot.setPlaying(true)}
          onPause={({ currentTarget }) => {
            slot.setPlaying(false);
            // Browsers also send "pause" when a sound reaches its end; that is no press by a
            // person, so it must not restart anything.
            if (currentTarget.ended) return;
            isStartedByHover.current = false;
            // A pause 200 ms after the hover start, with the pointer on the player, is undone and
            // the sound goes on, now as the person's own. Setting the start time to 0 lets the
            // next press really pause it.
            if (
              currentTarget.matches(':hover') &&
              performance.now() - startedAt.current < REACTION_MS
            ) {
              startedAt.current = 0;
              currentTarget.play().catch(() => {});
            }
          }}
          onEnded={() => showProgress(1)}
        />
      )}
      <MediaHoverCursor owner={id} />
    </div>
  );
}
