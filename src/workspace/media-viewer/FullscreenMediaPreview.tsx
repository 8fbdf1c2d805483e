/*
 * Shows one medium of the opened list at a time in a window that exists as long as the open-view
 * store holds media. The outer component only mounts and unmounts the inner one, which owns the
 * place in the list, the sound settings and the address that failed to load. Zoom, position and
 * dragging come from useMediaView, which measures the same ground and medium elements that are
 * rendered here. Keys, buttons and clicks all end in the same few functions. On unmounting, the
 * medium seen last is handed back to its card.
 */
import { ChevronLeft, ChevronRight, Minus, Pencil, Plus, X } from 'lucide-react';
import {
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import { clampIndex } from '../../../shared/clamp.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { editPictureOf, findImageWith } from '../../canvas/actions/edit-picture.ts';
import { showMedium } from '../../canvas/actions/show-medium.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { closeMedia, type OpenMedia, useOpenView } from '../../ui/open-view.ts';
import player from '../../ui/player.module.css';
import { givingKeysBack } from '../../ui/player-keys.ts';
import { isVideoAudioMuted } from '../../ui/sounds/audio-mode.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { togglePlay } from '../../ui/toggle-play.ts';
import { Window } from '../../ui/window.tsx';
import styles from './media-viewer.module.css';
import { useMediaView } from './use-media-view.ts';

const ZOOM_STEP = 0.1;
/**
 * Looks at the type, the folder and the extension: the word "video" alone may also be in a picture's
 * name or data.
 */
const isVideo = (url: string) => /^data:video\/|\/videos\/|\.(mp4|webm|mov)(\?|$)/i.test(url);

/** Shows the pictures and clips of the canvas in the whole window, one at a time. */
export function FullscreenMediaPreview() {
  // The joined addresses serve as the key below, so opening another list mounts a fresh viewer
  // with its own place, volume and mute setting.
  const media = useOpenView((open) => open.media);
  return (
    <Window
      isOpen={media !== undefined}
      className={styles.viewer}
      aria-label="Fullscreen media preview"
      testId="media-viewer"
      closedBy="closerequest"
      onClose={closeMedia}
    >
      {media && <Media key={media.mediaUrls.join()} {...media} />}
    </Window>
  );
}

function Media({ mediaUrls, initialIndex, nodeIds }: OpenMedia) {
  // The initial index is read at mounting only. After that, the place changes through step alone.
  const [place, setPlace] = useState(() => clampIndex(initialIndex, mediaUrls.length));
  // The fallback keeps url a string when there is nothing at this place, so the tests and lookups
  // below need no extra check.
  const url = mediaUrls[place] ?? '';
  useShownOnCard(nodeIds, url);
  const [lostUrl, setLostUrl] = useState<string>();
  const viewer = useRef<HTMLDivElement>(null);
  // Whoever turns the sound down means all that they look through.
  const [isMuted, setMuted] = useState(() => isVideoAudioMuted());
  // A ref is enough, because nothing rendered depends on the volume. It outlives the single clips
  // and is applied to the next one once its metadata has loaded.
  const volume = useRef(1);
  const looking = useMediaView(viewer, url);
  const { view, zoomTo, reset } = looking;
  // With a single medium this is undefined, and that one value also switches off the arrow keys,
  // the arrow buttons, the counter and the spoken hint.
  const step =
    mediaUrls.length > 1
      ? (by: number) => {
          // Adding the length keeps the remainder from being negative. Of three media, a step back
          // from place 0 gives (0 - 1 + 3) % 3 = 2, and a step on from place 2 gives 6 % 3 = 0.
          const next = (place + by + mediaUrls.length) % mediaUrls.length;
          setPlace(next);
          speak(`${next + 1} of ${mediaUrls.length}`);
        }
      : undefined;

  // Steps beyond the limits do no harm, since zoomTo clamps to between 1 and 3. The equals sign is
  // accepted because on many keyboards it shares a key with plus, which would need Shift. An entry
  // that is undefined makes its key do nothing.
  const keys: Record<string, (() => void) | undefined> = {
    0: reset,
    '+': () => zoomTo(view.zoom + ZOOM_STEP),
    '=': () => zoomTo(view.zoom + ZOOM_STEP),
    '-': () => zoomTo(view.zoom - ZOOM_STEP),
    ArrowLeft: step && (() => step(-1)),
    ArrowRight: step && (() => step(1)),
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys in the viewer must not run shortcuts of the canvas.
    if (event.key !== 'Escape') event.stopPropagation();
    // Combinations such as Ctrl and minus stay with the browser. They have already been kept from
    // the canvas by the line above.
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    // Buttons and the player use Space themselves.
    if (event.key === ' ' && event.target === event.currentTarget) {
      // On a picture, Space does nothing. The cast holds because the ref is attached to a video
      // element exactly when isVideo is true for this address.
      if (isVideo(url)) togglePlay(looking.media.current as HTMLVideoElement | null);
    } else keys[event.key]?.();
  };
  // Shared by the clip and the picture. The translation stands before the scale, so x and y are
  // pixels of the screen at any zoom, which is what the drag and anchor sums in view.ts count on.
  const medium = {
    // The address is kept instead of a flag, so the message disappears by itself on stepping to
    // another medium.
    onError: () => setLostUrl(url),
    className: styles.media,
    src: resolveMediaUrl(url),
    draggable: false,
    style: { transform: `translate(${view.x}px, ${view.y}px) scale(${view.zoom})` },
    ...looking.handlers,
  };

  // Without an id, as for every clip, the edit button is left out.
  const imageId = isVideo(url) ? undefined : findImageWith(nodeIds, url);
  return (
    // biome-ignore lint/a11y: the keys and the buttons below do all that a press beside the picture does.
    <div
      ref={viewer}
      role="group"
      aria-label="Media"
      aria-description={step && 'Arrow keys show the others'}
      className={styles.ground}
      tabIndex={-1}
      data-zoomed={view.zoom > 1 || undefined}
      data-dragging={looking.isDragging || undefined}
      onKeyDown={onKeyDown}
      onClick={({ target, currentTarget }) => {
        // Clicks that bubble up from the medium or a button have another target and close nothing.
        // isClick comes second because asking it also clears the mark that a pinch has left.
        if (target === currentTarget && looking.isClick()) closeMedia();
      }}
    >
      {lostUrl === url ? (
        <p>This is missing from the library, or damaged.</p>
      ) : isVideo(url) ? (
        <video
          key={url}
          {...medium}
          className={`${styles.media} ${player.clip}`}
          ref={looking.media as RefObject<HTMLVideoElement | null>}
          controls
          controlsList="nodownload noplaybackrate noremoteplayback"
          disablePictureInPicture
          autoPlay
          muted={isMuted}
          onLoadedMetadata={({ currentTarget: clip }) => {
            // Each address mounts a new video element, which starts at full volume, so the
            // remembered volume is set again.
            clip.volume = volume.current;
            // Only now is the clip's real size known, so the view is fitted to the edges once
            // more.
            looking.settle();
          }}
          onVolumeChange={({ currentTarget: clip }) => {
            // The event reports changes of the mute switch as well as of the volume. Both are
            // stored here, outside the clip, so that they carry over to the next one.
            setMuted(clip.muted);
            volume.current = clip.volume;
          }}
          onFocus={givingKeysBack(() => viewer.current?.focus())}
        />
      ) : (
        <img
          key={url}
          {...medium}
          ref={looking.media as RefObject<HTMLImageElement | null>}
          alt="Fullscreen preview"
          onLoad={looking.settle}
        />
      )}
      {imageId && (
        <IconButton
          label="Edit fullscreen image"
          testId="media-viewer-edit"
          className={styles.edit}
          isOverPicture
          onClick={() => {
            // The id and the address belong to this render, so closing first does not take them
            // away from the call that follows.
            closeMedia();
            editPictureOf(imageId, url);
          }}
        >
          <Pencil size={16} aria-hidden />
        </IconButton>
      )}
      <IconButton
        label="Close fullscreen preview"
        testId="media-viewer-close"
        className={styles.close}
        isOverPicture
        onClick={closeMedia}
      >
        <X size={18} aria-hidden />
      </IconButton>
      {step && (
        <>
          <IconButton
            label="Previous media"
            testId="media-viewer-previous"
            className={styles.previous}
            isOverPicture
            onClick={() => step(-1)}
          >
            <ChevronLeft size={20} aria-hidden />
          </IconButton>
          <IconButton
            label="Next media"
            testId="media-viewer-next"
            className={styles.next}
            isOverPicture
            onClick={() => step(1)}
          >
            <ChevronRight size={20} aria-hidden />
          </IconButton>
        </>
      )}
      <div className={styles.bar}>
        {step && (
          <span className={styles.place}>
            {place + 1} / {mediaUrls.length}
          </span>
        )}
        <div className={styles.zoom}>
          <IconButton
            label="Zoom out"
            testId="media-viewer-zoom-out"
            isOverPicture
            // A disabled button would lose the focus, and with it the keys.
            aria-disabled={view.zoom === 1}
            onClick={() => zoomTo(view.zoom - ZOOM_STEP)}
          >
            <Minus size={15} aria-hidden />
          </IconButton>
          <output>{Math.round(view.zoom * 100)}%</output>
          <IconButton
            label="Zoom in"
            testId="media-viewer-zoom-in"
            isOverPicture
            onClick={() => zoomTo(view.zoom + ZOOM_STEP)}
          >
            <Plus size={15} aria-hidden />
          </IconButton>
          {view.zoom !== 1 && (
            <button
              type="button"
              className={styles.reset}
              aria-label="Reset zoom"
              data-testid="media-viewer-reset"
              onClick={() => {
                reset();
                // The button vanishes once the zoom is 1, and the focus would go with it. The
                // ground takes the focus, so its keys go on working.
                viewer.current?.focus();
              }}
            >
              Reset
            </button>
          )}
        </div>
      </div>
    </div>
  );
}

/**
 * When the viewer closes, its card shows what was seen last. Whoever looks through several cards chooses
 * nothing for the one at which they stop.
 */
function useShownOnCard(nodeIds: readonly string[], url: string) {
  const [id, ...others] = nodeIds;
  // An effect event sees the address of the latest render, although the effect below never runs
  // again for a new one. With no card, or with several, it does nothing.
  const showLast = useEffectEvent(() => {
    if (id && others.length === 0) showMedium(id, url);
  });
  // The work is in the cleanup. With the address as a dependency, the card would be changed at
  // every step instead of at the end.
  useEffect(() => () => showLast(), []);
}
