/*
 * Shows the picture that will be sent for outpainting, or a spinner until it is prepared. The hook
 * for the tool's input hands the prepared picture to the AI store, and the component reads it back
 * from there, as do the outpaint controls.
 */
import { Spinner } from '../../ui/spinner.tsx';
import { useEditor } from '../editor-context.tsx';
import { aiStateOf, extendsPicture, useAi } from './ai-state.ts';
import styles from './outpaint-frame.module.css';
import { useSizeLoss, useToolInput } from './tool-input.ts';

/** The picture inside the frame that it will be extended to. */
export function OutpaintFrame() {
  const ai = aiStateOf(useEditor());
  const preview = useAi(({ outpaintPreview }) => outpaintPreview);
  const isExtended = useAi(extendsPicture);
  const sizeLoss = useSizeLoss();
  useToolInput({
    tool: 'outpaint',
    // Storing the preview does more than replace the spinner. The store's subscriber then works
    // out the extended ratio again, now from the size of the preview instead of the natural size
    // of the picture.
    onChange: (outpaintPreview) => ai.setState({ outpaintPreview }),
    failure: 'Could not prepare the outpaint preview.',
  });
  return (
    <div className={styles.frame} data-testid="image-edit-outpaint-checkerboard">
      {preview ? (
        <img
          src={preview.url}
          alt="Outpaint source preview"
          draggable={false}
          data-testid="image-edit-outpaint-source"
        />
      ) : (
        <div
          role="status"
          aria-label="Preparing outpaint preview"
          className={styles.waiting}
          data-testid="image-edit-outpaint-preparing"
        >
          <Spinner size={20} />
        </div>
      )}
      <p className={styles.note} data-testid="image-edit-outpaint-native-layout-note">
        Source stays centered · select a larger aspect to extend
        {isExtended && sizeLoss && ` · ${sizeLoss}`}
      </p>
    </div>
  );
}
