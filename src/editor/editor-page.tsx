/*
 * Puts functions on `window` for scripts to call, with one React root behind them: `openEditor`
 * renders a new editor into it and returns that editor, while closing and saving both empty it.
 */
import '../ui/theme.css';
import { createRoot } from 'react-dom/client';
import { doodlesOf } from './doodle/doodle-state.ts';
import { createEditor } from './editor-context.tsx';
import { toDataUrl } from './model/edit-image.ts';
import { createEditSnapshot } from './model/snapshot.ts';
import { renderEditedCrop } from './render/edited-crop.ts';
import { renderFilterThumbnails } from './render/filter-thumbnails.ts';
import { openConfirmation } from './window/Confirmations.tsx';
import { EditorContents } from './window/EditorContents.tsx';

/** A page with the editor alone, for tests and benchmarks. The application doesn't use it. */
const root = createRoot(document.getElementById('root') as HTMLElement);

/**
 * The root itself stays mounted on its element, so `openEditor` can render into it again.
 */
const closeEditor = () => root.render(null);

Object.assign(window, {
  createEditSnapshot,
  doodlesOf,
  // A test can only take text out of the page.
  renderEditedCrop: async (...crop: Parameters<typeof renderEditedCrop>) =>
    toDataUrl(await renderEditedCrop(...crop)),
  renderFilterThumbnails,
  openEditor(imageUrl: string) {
    const editor = createEditor(imageUrl, openConfirmation);
    // The random key makes React mount new contents on each opening instead of keeping the
    // component state of the editor before.
    root.render(
      <main style={{ position: 'fixed', inset: 0 }}>
        <EditorContents
          key={crypto.randomUUID()}
          editor={editor}
          sourceTitle=""
          sourcePrompt=""
          onClose={closeEditor}
          onSave={async () => closeEditor()}
        />
      </main>,
    );
    return editor;
  },
  closeEditor,
});
