/*
 * Draws one history item as a button that can be clicked or dragged, with a delete button beside
 * it. The media inside loads according to useInSight, which reports an element only after it has
 * stayed visible for a moment. A picture then asks for a preview and keeps it once loaded. A clip
 * gets its video element only while in sight, and plays it after the pointer has rested there.
 */
import { Trash2 } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import {
  appendCanvasImagePreview,
  chooseCanvasImagePreviewWidth,
} from '../../../shared/canvas-image-preview.ts';
import type { AssetHistoryItem } from '../../../shared/library-documents.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { describeHistoryItem, HISTORY_TYPE } from '../../canvas/uploads/place-from-history.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { wantsLessMotion } from '../../ui/less-motion.ts';
import { isVideoAudioMuted, useAppAudioMode } from '../../ui/sounds/audio-mode.ts';
import tiles from '../side-panels/tiles.module.css';
import styles from './history-panel.module.css';

/** The height of a tile, and the width of a landscape picture that fills it. */
const TILE = { cssHeight: 216, cssWidth: 384 };
const PLAYS_AFTER_MS = 500;

export interface HistoryTileProps {
  item: AssetHistoryItem;
  kind: 'image' | 'video';
  onUse(item: AssetHistoryItem): void;
  onDelete(item: AssetHistoryItem): void;
}

export function HistoryTile({ item, kind, onUse, onDelete }: HistoryTileProps) {
  const name = item.prompt || `Generated ${kind}`;
  return (
    <li className={styles.tile}>
      <button
        type="button"
        className={tiles.picture}
        title={name}
        aria-label={name}
        // biome-ignore lint/a11y/useValidAriaValues: without it the title is read out after the name.
        aria-description=""
        data-testid="history-item"
        draggable
        onClick={() => onUse(item)}
        onDragStart={({ dataTransfer }) => {
          // The dragged data carries the folder along with the item, since the item alone is not
          // asked for its kind.
          const folder = kind === 'image' ? 'images' : 'videos';
          dataTransfer.setData(HISTORY_TYPE, describeHistoryItem(folder, item));
          dataTransfer.effectAllowed = 'copy';
        }}
      >
        {kind === 'image' ? <Still url={item.url} /> : <Clip url={item.url} />}
      </button>
      <IconButton
        label={`Delete ${kind}`}
        testId="history-delete"
        className={tiles.delete}
        isOverPicture
        onClick={() => onDelete(item)}
      >
        <Trash2 size={15} aria-hidden />
      </IconButton>
    </li>
  );
}

/** Scrolling past a tile asks for nothing: hundreds of pictures would hold up those that are looked at. */
const ASKS_AFTER_MS = 150;

/** Whether the element has been in sight for a moment. */
function useInSight<Shown extends Element>() {
  const place = useRef<Shown>(null);
  const [isInSight, setInSight] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    const observer = new IntersectionObserver((changes) => {
      // Each report cancels the one still waiting. A tile that enters and leaves again after 100
      // ms never reaches the 150 ms and so never counts as seen. Leaving uses a delay of 0 and
      // takes effect almost at once.
      clearTimeout(timer);
      const isSeen = changes.at(-1)?.isIntersecting === true;
      timer = setTimeout(() => setInSight(isSeen), isSeen ? ASKS_AFTER_MS : 0);
    });
    // The effect runs only once, so the caller must put the ref on an element that is there from
    // the first render. Clip puts it on the span and not on the video, which comes and goes.
    observer.observe(place.current!);
    return () => {
      observer.disconnect();
      clearTimeout(timer);
    };
  }, []);
  return [place, isInSight] as const;
}

function Still({ url }: { url: string }) {
  const { devicePixelRatio } = window;
  // The panel isn't scaled like the canvas, so zoom is fixed at 1 and only the screen's pixel
  // ratio varies.
  const width = chooseCanvasImagePreviewWidth({ ...TILE, zoom: 1, devicePixelRatio });
  const original = resolveMediaUrl(url);
  const [place, isInSight] = useInSight<HTMLImageElement>();
  // Starts as the preview and becomes the original if that fails to load. If the original fails as
  // well, the state is set to the value it already has, so it isn't tried over and over.
  const [address, setAddress] = useState(() => appendCanvasImagePreview(original, width));
  // A picture that has come stays.
  const [hasCome, setCome] = useState(false);
  // Without a source nothing is requested. A picture that leaves before it has loaded loses its
  // source again, while a loaded one keeps it.
  const src = isInSight || hasCome ? address : undefined;
  return (
    <img
      ref={place}
      src={src}
      alt=""
      decoding="async"
      draggable={false}
      onLoad={() => setCome(true)}
      onError={() => setAddress(original)}
    />
  );
}

/** A clip's first frame. The clip plays while the pointer rests on it. */
function Clip({ url }: { url: string }) {
  // Each player needs memory, so only visible clips have one.
  const [place, isInSight] = useInSight<HTMLSpanElement>();
  const video = useRef<HTMLVideoElement>(null);
  const start = useRef<ReturnType<typeof setTimeout>>(undefined);
  const isMuted = isVideoAudioMuted(useAppAudioMode());
  // Removing the tile cancels a start that is still waiting.
  useEffect(() => () => clearTimeout(start.current), []);
  return (
    <span
      ref={place}
      className={styles.clip}
      onPointerEnter={() => {
        if (wantsLessMotion()) return;
        // The video is looked up when the timer fires, as it may have been removed by then. play()
        // returns a promise that is rejected when a pause interrupts it or the browser refuses
        // playback, and the empty catch keeps that from surfacing as an unhandled error.
        start.current = setTimeout(() => video.current?.play().catch(() => {}), PLAYS_AFTER_MS);
      }}
      onPointerLeave={() => {
        // Leaving after 300 ms cancels the start before the 500 ms are over. A clip already
        // playing is paused and set back to its beginning, so the next visit starts from there.
        clearTimeout(start.current);
        if (!video.current) return;
        video.current.pause();
        video.current.currentTime = 0;
      }}
    >
      {isInSight && (
        <video ref={video} src={resolveMediaUrl(url)} preload="metadata" muted={isMuted} loop />
      )}
    </span>
  );
}
