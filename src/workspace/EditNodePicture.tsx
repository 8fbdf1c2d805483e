import { lazy, Suspense } from 'react';
import { saveEditedImage } from '../canvas/edited-pictures.ts';
import { closeImageEditor, tellPictureEdited, useOpenView } from '../ui/open-view.ts';
import { useLingering } from '../ui/use-lingering.ts';

const ImageEditModal = lazy(async () => {
  const { ImageEditModal } = await import('../editor/window/ImageEditModal.tsx');
  return { default: ImageEditModal };
});

/** The picture editor for a node's picture. The edit goes on even if the node is changed or deleted. */
export function EditNodePicture() {
  const source = useOpenView(({ editedPicture }) => editedPicture);
  const { shown, isLeaving } = useLingering(source);
  if (!shown) return null;
  const { title, prompt } = shown.node;
  return (
    <Suspense>
      <ImageEditModal
        isOpen={!isLeaving}
        subject={shown}
        imageUrl={shown.imageUrl}
        sourceTitle={title || prompt || 'Edit Image'}
        sourcePrompt={prompt}
        onEdited={tellPictureEdited}
        onClose={closeImageEditor}
        onSave={async (edited) => {
          await saveEditedImage(shown, edited);
          closeImageEditor();
        }}
      />
    </Suspense>
  );
}
