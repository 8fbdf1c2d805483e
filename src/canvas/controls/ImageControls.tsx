import { Play } from 'lucide-react';
import { generateNode } from '../../generation/generate-node.ts';
import { Button } from '../../ui/button.tsx';
import { chooseImageModel } from '../actions/choose-image-model.ts';
import { useNodeField } from '../store.ts';
import styles from './controls.module.css';
import { ErrorReport } from './ErrorReport.tsx';
import { ImageOptions } from './ImageOptions.tsx';
import { NodeModelPicker } from './NodeModelPicker.tsx';
import { NodePromptEditor } from './NodePromptEditor.tsx';
import { useImageSettings } from './use-image-settings.ts';

/** How a picture is made: its prompt, its model and what that model lets one choose. */
export function ImageControls({ id }: { id: string }) {
  const { choices, settings, notice } = useImageSettings(id);
  const recommendedModelIds = useNodeField(id, 'recommendedModelIds');
  const isLoading = useNodeField(id, 'status') === 'loading';
  return (
    <>
      <ErrorReport id={id} />
      <NodePromptEditor id={id} />
      {notice && (
        <p className={styles.notice} role="status" data-testid="node-model-notice">
          {notice}
        </p>
      )}
      <div className={styles.row}>
        <NodeModelPicker
          models={choices.models}
          currentModel={choices.model}
          mediaType="image"
          recommendedModelIds={recommendedModelIds}
          onSelect={(modelId) => chooseImageModel(id, modelId)}
        />
        <ImageOptions id={id} choices={choices} settings={settings} />
        <span className={styles.space} />
        {!isLoading && (
          <Button
            testId="node-generate-button"
            look="primary"
            title="Generate"
            icon={<Play size={13} fill="currentColor" />}
            onClick={() => generateNode(id)}
          >
            Generate
          </Button>
        )}
      </div>
    </>
  );
}
