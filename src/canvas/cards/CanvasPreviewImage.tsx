import { type ComponentProps, memo, useEffect, useRef, useState } from 'react';
import {
  appendCanvasImagePreview,
  type CanvasImagePreviewWidth,
  chooseCanvasImagePreviewWidth,
} from '../../../shared/canvas-image-preview.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { useRestingZoom } from '../surface/resting-zoom.ts';
import { isKept, keepPicture } from '../uploads/recent-pictures.ts';
import { lookAgain } from './look-again.ts';

interface PreviewProps extends Omit<ComponentProps<'img'>, 'src' | 'onError'> {
  originalSrc: string;
  /** The width of the image's box, in canvas units. */
  cssWidth: number;
  cssHeight: number;
  selected?: boolean;
  /** Called when neither the preview nor the full-size file could be loaded. */
  onError?(): void;
}

/**
 * An image that loads a preview as large as it is shown, and changes to another size without a flash.
 */
export const CanvasPreviewImage = memo(function CanvasPreviewImage({
  originalSrc,
  cssWidth,
  cssHeight,
  selected = false,
  onError,
  alt = '',
  onLoad,
  ...rest
}: PreviewProps) {
  const width = usePreviewWidth({ originalSrc, cssWidth, cssHeight, selected });
  const original = resolveMediaUrl(originalSrc);
  const wanted = appendCanvasImagePreview(original, width);
  const [shown, setShown] = useState({ url: wanted, original });
  const [isAtHand] = useState(() => isKept(wanted));

  // biome-ignore lint/correctness/useExhaustiveDependencies: a fallback that is shown stays until another size is wanted
  useEffect(() => {
    if (wanted === shown.url) return;
    const leaving = new AbortController();
    const { signal } = leaving;
    // While the server is away, the picture that is shown stays, and the new size is asked for again.
    const mayStay = shown.original === original;
    void lookAgain(async () => {
      const hasPreview = await canLoad(wanted);
      if (!hasPreview && mayStay && !(await canLoad(original))) return false;
      if (!signal.aborted) setShown({ url: hasPreview ? wanted : original, original });
      return true;
    }, signal);
    return () => leaving.abort();
  }, [wanted, original]);

  return (
    <img
      loading="lazy"
      decoding={isAtHand ? 'sync' : 'async'}
      draggable={false}
      alt={alt}
      {...rest}
      src={shown.url}
      data-canvas-preview-width={width ?? undefined}
      data-loaded={isAtHand || undefined}
      onLoad={(event) => {
        keepPicture(shown.url);
        onLoad?.(event);
      }}
      onError={() => {
        if (shown.url === shown.original) onError?.();
        else setShown({ url: shown.original, original: shown.original });
      }}
    />
  );
});

async function canLoad(url: string) {
  const image = new Image();
  image.src = url;
  const hasLoaded = await new Promise<boolean>((answer) => {
    image.onload = () => answer(true);
    image.onerror = () => answer(false);
  });
  if (hasLoaded) await image.decode().catch(() => {});
  return hasLoaded;
}

type Shown = Required<Pick<PreviewProps, 'originalSrc' | 'cssWidth' | 'cssHeight' | 'selected'>>;

/** The preview width for the current zoom. It changes only when zooming has stopped. */
function usePreviewWidth({ originalSrc, ...shown }: Shown) {
  const last = useRef<{ originalSrc: string; width: CanvasImagePreviewWidth | null }>(undefined);
  return useRestingZoom((zoom) => {
    const width = chooseCanvasImagePreviewWidth({
      ...shown,
      zoom,
      devicePixelRatio: window.devicePixelRatio,
      previousWidth: last.current?.originalSrc === originalSrc ? last.current.width : undefined,
    });
    last.current = { originalSrc, width };
    return width;
  });
}
