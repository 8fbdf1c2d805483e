/*
 * Loads the original picture, reports its size to the session and hides it once the renderer has
 * drawn. A small copy is then made from that first preview.
 */
import { useEffect } from 'react';
import { useEdit, useEditor, useView } from '../editor-context.tsx';
import { normalizeEditImageUrl } from '../model/edit-image.ts';

/** The picture without its effects, shown until the first preview is drawn. */
export function SourceImage() {
  const url = normalizeEditImageUrl(useEdit(({ imageUrl }) => imageUrl));
  // The key replaces the whole component for another address, which also clears the old picture
  // from the view.
  return <LoadedImage key={url} url={url} />;
}

/**
 * Only the width is given, so the height keeps the proportions: 2000 × 1000 becomes 192 × 96.
 */
const THUMBNAIL = { resizeWidth: 192, resizeQuality: 'medium' } as const;

function LoadedImage({ url }: { url: string }) {
  const { session, view } = useEditor();
  const isPreviewDrawn = useView(({ renderCount }) => renderCount > 0);
  useEffect(
    () => () => view.setState({ source: undefined, thumbnail: undefined, renderCount: 0 }),
    [view],
  );
  useEffect(() => {
    const { previewCanvas } = view.getState();
    if (!isPreviewDrawn || !previewCanvas) return;
    // The copying can't be stopped. Without this flag, a late result could put back the thumbnail
    // of a picture that is gone.
    let isWanted = true;
    // Made from the preview: scaling a large photograph down would block the window.
    createImageBitmap(previewCanvas, THUMBNAIL).then(
      (thumbnail) => isWanted && view.setState({ thumbnail }),
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [view, isPreviewDrawn]);
  return (
    <img
      src={url}
      crossOrigin="anonymous"
      alt="Editable preview"
      draggable={false}
      style={{ visibility: isPreviewDrawn ? 'hidden' : undefined }}
      onLoad={({ currentTarget }) => {
        const { naturalWidth, naturalHeight } = currentTarget;
        // The size goes first, so that whoever reacts to the new source finds a matching layout.
        session.handleSourceImageLoad({ width: naturalWidth || 1, height: naturalHeight || 1 });
        view.setState({ source: currentTarget });
      }}
      onError={() => session.store.setState({ error: 'Could not load the image for editing.' })}
    />
  );
}
