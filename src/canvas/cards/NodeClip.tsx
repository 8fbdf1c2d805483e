import { Play } from 'lucide-react';
import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { isOnlySelected, useIsAtWork, useNodeField, useScene } from '../../document/store.ts';
import { CANNOT_SHOW_CLIP, isUnknownFormat } from '../../generation/video-frames.ts';
import { wantsLessMotion } from '../../ui/less-motion.ts';
import player from '../../ui/player.module.css';
import { isVideoAudioMuted, useAppAudioMode } from '../../ui/sounds/audio-mode.ts';
import { CanvasPreviewImage } from './CanvasPreviewImage.tsx';
import { LostMedia } from './LostMedia.tsx';
import { MediaHoverCursor } from './MediaHoverCursor.tsx';
import { storeMeasuredRatio } from './measured-ratios.ts';
import { useMediaHover } from './media-hover.ts';
import { useMediaSlot } from './media-slots.ts';
import { useNodeHeight, useNodeWidth } from './node-geometry.ts';
import styles from './video-content.module.css';

/** The height of the browser's player controls in pixels. */
const PLAYER_BAR = 72;
/**
 * A pointer that moved further than this, in pixels, has dragged the card and not clicked the player.
 */
const CLICK_DISTANCE = 4;

interface NodeClipProps {
  id: string;
  url: string;
  /** The still picture of a clip that belongs to another node. */
  lastFrame?: string;
}

/**
 * A clip in a node's card. It shows a still picture until the node is selected or the pointer rests on
 * it.
 */
export function NodeClip({ id, url, lastFrame: known }: NodeClipProps) {
  const video = useRef<HTMLVideoElement>(null);
  const isStartedByPerson = useRef(false);
  const pressed = useRef({ x: 0, y: 0, isPlayer: false });
  const [isPlaying, setPlaying] = useState(false);
  const [lostUrl, setLostUrl] = useState<string>();
  const [unshownUrl, setUnshownUrl] = useState<string>();
  const [lostFrame, setLostFrame] = useState<string>();
  const storedFrame = useNodeField(id, 'lastFrame') ?? known;
  const lastFrame = storedFrame === lostFrame ? undefined : storedFrame;
  const cssWidth = useNodeWidth(id);
  const cssHeight = useNodeHeight(id);
  const isMuted = isVideoAudioMuted(useAppAudioMode());
  const isBusy = useIsAtWork(id);
  const isAlone = useScene((state) => isOnlySelected(state, id));
  const slot = useMediaSlot(id, isAlone);
  const { open } = slot;
  // Without a stored last frame there is no still picture, so the clip itself is loaded.
  useEffect(() => {
    if (!lastFrame) open();
  }, [lastFrame, open]);
  const { isWaiting, handlers } = useMediaHover(id, {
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
      if (!isStartedByPerson.current) video.current?.pause();
    },
  });

  // Dragging the player's time line must not drag the card.
  const press = (event: PointerEvent<HTMLVideoElement>) => {
    const { offsetX: x, offsetY: y } = event.nativeEvent;
    pressed.current = { x, y, isPlayer: isAlone };
    if (isAlone && y > event.currentTarget.offsetHeight - PLAYER_BAR) event.stopPropagation();
  };

  if (unshownUrl === url)
    return <LostMedia id={id} what="clip" url={url} reason={CANNOT_SHOW_CLIP} />;
  if (lostUrl === url || !resolveMediaUrl(url))
    return <LostMedia id={id} what="clip" url={url} onFound={() => setLostUrl(undefined)} />;
  return (
    <div
      className={`${styles.clip} ${isWaiting ? 'media-hover-target-waiting' : ''}`}
      data-testid="node-clip"
      {...handlers}
    >
      {lastFrame && (
        <CanvasPreviewImage
          originalSrc={lastFrame}
          cssWidth={cssWidth}
          cssHeight={cssHeight}
          onLoad={({ currentTarget }) => storeMeasuredRatio(id, currentTarget)}
          onError={() => setLostFrame(lastFrame)}
        />
      )}
      {slot.isOpen && (
        <video
          ref={video}
          aria-label="Clip"
          className={player.clip}
          controlsList="nodownload noplaybackrate noremoteplayback"
          src={resolveMediaUrl(url)}
          controls={isAlone && !isBusy}
          muted={isMuted}
          loop
          playsInline
          disablePictureInPicture
          preload="auto"
          onPointerDown={press}
          onClick={(event) => {
            const { offsetX, offsetY } = event.nativeEvent;
            const { x, y, isPlayer } = pressed.current;
            // The click that selects the card must not also start or stop the clip.
            const isDrag = Math.hypot(offsetX - x, offsetY - y) > CLICK_DISTANCE;
            if (isDrag || !isPlayer) event.preventDefault();
          }}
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
      {!isAlone && !isPlaying && !isBusy && !isWaiting && (
        <span className={styles.play}>
          <Play size={18} fill="currentColor" />
        </span>
      )}
      <MediaHoverCursor owner={id} />
    </div>
  );
}
