import { Play } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { isOnlySelected, useIsAtWork, useNodeField, useScene } from '../../document/store.ts';
import { CANNOT_SHOW_CLIP, isUnknownFormat } from '../../generation/video-frames.ts';
import { wantsLessMotion } from '../../ui/less-motion.ts';
import player from '../../ui/player.module.css';
import { givingKeysBack } from '../../ui/player-keys.ts';
import { isVideoAudioMuted, useAppAudioMode } from '../../ui/sounds/audio-mode.ts';
import { togglePlay } from '../../ui/toggle-play.ts';
import { giveKeysTo } from '../focus/card-focus.ts';
import { CanvasPreviewImage } from './CanvasPreviewImage.tsx';
import { useClipPress } from './clip-press.ts';
import { useIsDeleted } from './deleted-media.ts';
import { LostMedia } from './LostMedia.tsx';
import { MediaHoverCursor } from './MediaHoverCursor.tsx';
import { storeMeasuredRatio } from './measured-ratios.ts';
import { useMediaHover } from './media-hover.ts';
import { useMediaSlot } from './media-slots.ts';
import { useNodeHeight, useNodeWidth } from './node-geometry.ts';
import { useSpaceKey } from './use-space-key.ts';
import styles from './video-content.module.css';

/** The height of the browser's player controls in pixels. */
const PLAYER_BAR = 72;

interface NodeClipProps {
  id: string;
  url: string;
  /** The still picture of a clip that belongs to another node. */
  still?: string;
  /** The second at which the clip stands again when the pointer leaves it. Others stop where they are. */
  restsAt?: number;
}

/**
 * A clip in a node's card. It shows a still picture until the node is selected or the pointer rests on
 * it.
 */
export function NodeClip({ id, url, still: known, restsAt }: NodeClipProps) {
  const video = useRef<HTMLVideoElement>(null);
  const isStartedByPerson = useRef(false);
  const [lostUrl, setLostUrl] = useState<string>();
  const isDeleted = useIsDeleted(url);
  const [unshownUrl, setUnshownUrl] = useState<string>();
  const [isLoaded, setLoaded] = useState(false);
  const [lostStills, setLostStills] = useState<readonly string[]>([]);
  const stills = [useNodeField(id, 'firstFrame'), useNodeField(id, 'lastFrame'), known];
  const still = stills.find((frame) => frame && !lostStills.includes(frame));
  const cssWidth = useNodeWidth(id);
  const cssHeight = useNodeHeight(id);
  const isMuted = isVideoAudioMuted(useAppAudioMode());
  const isBusy = useIsAtWork(id);
  const isAlone = useScene((state) => isOnlySelected(state, id));
  const hasPlayer = isAlone && !isBusy;
  const { playMark, pressHandlers } = useClipPress(video, isAlone);
  const slot = useMediaSlot(id, isAlone);
  const { open, isPlaying, setPlaying } = slot;
  // Without a stored frame there is no still picture, so the clip itself is loaded.
  useEffect(() => {
    if (!still) open();
  }, [still, open]);
  useEffect(() => {
    if (!slot.isOpen) setLoaded(false);
  }, [slot.isOpen]);
  // Only the selected card has a player with which a clip that somebody started can be stopped.
  useEffect(() => {
    if (!isAlone) video.current?.pause();
  }, [isAlone]);
  useSpaceKey(hasPlayer, () => togglePlay(video.current));
  const { isWaiting, handlers } = useMediaHover(id, {
    isMuted,
    canStart() {
      if (isAlone || isBusy || isPlaying || wantsLessMotion()) return false;
      open();
      return true;
    },
    start() {
      isStartedByPerson.current = false;
      video.current?.play().catch(() => {});
    },
    stop() {
      if (!video.current || isStartedByPerson.current) return;
      video.current.pause();
      // Somebody may have looked for a moment with the player of the selected card.
      if (restsAt !== undefined && !isAlone) video.current.currentTime = restsAt;
    },
  });

  if (unshownUrl === url)
    return <LostMedia id={id} what="clip" url={url} reason={CANNOT_SHOW_CLIP} />;
  if (isDeleted || lostUrl === url || !resolveMediaUrl(url))
    return <LostMedia id={id} what="clip" url={url} onFound={() => setLostUrl(undefined)} />;
  return (
    <div
      className={`${styles.clip} ${isWaiting ? 'media-hover-target-waiting' : ''}`}
      data-testid="node-clip"
      {...handlers}
      {...pressHandlers}
    >
      {still && (
        <CanvasPreviewImage
          originalSrc={still}
          cssWidth={cssWidth}
          cssHeight={cssHeight}
          onLoad={({ currentTarget }) => storeMeasuredRatio(id, currentTarget)}
          onError={() => setLostStills([...lostStills, still])}
        />
      )}
      {slot.isOpen && (
        <video
          ref={video}
          aria-label="Clip"
          className={player.clip}
          controlsList="nodownload noplaybackrate noremoteplayback"
          src={resolveMediaUrl(url)}
          data-pressable={hasPlayer || undefined}
          // Before it is loaded, the browser's player turns a large ring over the clip.
          controls={hasPlayer && isLoaded}
          muted={isMuted}
          loop
          playsInline
          disablePictureInPicture
          preload="auto"
          onFocus={givingKeysBack(giveKeysTo)}
          onPointerDown={(event) => {
            // Dragging the player's time line must not drag the card.
            const isOnBar =
              event.nativeEvent.offsetY > event.currentTarget.offsetHeight - PLAYER_BAR;
            if (isAlone && isOnBar) event.stopPropagation();
          }}
          onLoadStart={() => setLoaded(false)}
          onLoadedData={() => setLoaded(true)}
          onLoadedMetadata={({ currentTarget: { videoWidth, videoHeight } }) => {
            if (!videoWidth) setUnshownUrl(url);
            storeMeasuredRatio(id, { naturalWidth: videoWidth, naturalHeight: videoHeight });
          }}
          onPlay={() => {
            isStartedByPerson.current = isAlone;
            setPlaying(true);
          }}
          onPause={() => setPlaying(false)}
          onError={({ currentTarget }) =>
            isUnknownFormat(currentTarget) ? setUnshownUrl(url) : setLostUrl(url)
          }
        />
      )}
      {!isAlone && !isPlaying && !isBusy && (
        <span ref={playMark} className={styles.play}>
          <Play size={18} fill="currentColor" />
        </span>
      )}
      <MediaHoverCursor owner={id} />
    </div>
  );
}
