import { useEffect, useRef } from 'react';
import { useEdit, useEditor, useView } from '../editor-context.tsx';
import { startPreview } from './preview.ts';

/** The picture with its effects. The drawing layer reads this canvas too. */
export function PreviewCanvas() {
  const editor = useEditor();
  const canvas = useRef<HTMLCanvasElement>(null);
  // Where parts are erased, the drawing layer draws the picture itself, with its holes.
  const isWhole = useEdit(({ snapshot }) => snapshot.pixelEraseStrokes.length === 0);
  const isDrawn = useView(({ renderCount }) => renderCount > 0);
  useEffect(() => {
    if (!canvas.current) return;
    editor.view.setState({ previewCanvas: canvas.current });
    return startPreview(canvas.current, editor);
  }, [editor]);
  return (
    <canvas
      ref={canvas}
      data-testid="image-edit-preview"
      aria-hidden
      style={{ visibility: isWhole && isDrawn ? undefined : 'hidden' }}
    />
  );
}
