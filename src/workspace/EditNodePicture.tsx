import { type ComponentType, lazy, Suspense, useEffect } from 'react';
import { messageOf } from '../../shared/failure.ts';
import { titleFromPrompt } from '../../shared/node-title.ts';
import { continueByKeysAt } from '../canvas/focus/card-focus.ts';
import { saveEditedImage } from '../canvas/uploads/edited-pictures.ts';
import type { ImageEditModalProps } from '../editor/window/ImageEditModal.tsx';
import { showAlert } from '../ui/alerts.tsx';
import { closeImageEditor, tellPictureEdited, useOpenView } from '../ui/open-view.ts';
import { useLingering } from '../ui/use-lingering.ts';
import { offerRestart } from '../workflow/restart.ts';

const ImageEditModal = lazy(async (): Promise<{ default: ComponentType<ImageEditModalProps> }> => {
  try {
    const { ImageEditModal } = await import('../editor/window/ImageEditModal.tsx');
    return { default: ImageEditModal };
  } catch (error) {
    console.error('The image editor could not be loaded:', messageOf(error));
    return { default: EditorNotLoaded };
  }
});

/**
 * In a browser the connection may be lost, or the server may have only the files of a newer build. The
 * browser doesn't ask for a script again before the page is reloaded.
 */
function EditorNotLoaded() {
  useEffect(() => {
    closeImageEditor();
    showAlert('The image editor could not be loaded. It is there again when you reload Morlavex.');
    offerRestart();
  }, []);
  return null;
}

/** Escape closes the editor also before it is there. */
function EditorLoading() {
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      event.stopPropagation();
      closeImageEditor();
    };
    window.addEventListener('keydown', onKey, { capture: true });
    return () => window.removeEventListener('keydown', onKey, { capture: true });
  }, []);
  return null;
}

/** The picture editor for a node's picture. The edit goes on even if the node is changed or deleted. */
export function EditNodePicture() {
  const source = useOpenView(({ editedPicture }) => editedPicture);
  const { shown, isLeaving } = useLingering(source);
  if (!shown) return null;
  const { title, prompt } = shown.node;
  return (
    <Suspense fallback={<EditorLoading />}>
      <ImageEditModal
        isOpen={!isLeaving}
        subject={shown}
        imageUrl={shown.imageUrl}
        sourceTitle={title || titleFromPrompt(prompt) || 'Edit Image'}
        sourcePrompt={prompt}
        onEdited={tellPictureEdited}
        onClose={closeImageEditor}
        onSave={async (edited) => {
          const newNodeId = await saveEditedImage(shown, edited);
          closeImageEditor();
          // The closing window first gives the focus back to the card from which it was opened.
          if (newNodeId) setTimeout(() => continueByKeysAt(newNodeId));
        }}
      />
    </Suspense>
  );
}
