import { Play } from 'lucide-react';
import type { ReactNode } from 'react';
import { generateNode } from '../../generation/generate-node.ts';
import { saysEnough } from '../../generation/runner.ts';
import { Button } from '../../ui/button.tsx';
import { chooseModel } from '../actions/choose-model.ts';
import { indexNodes } from '../model/node-index.ts';
import { canvas, useNodeField } from '../store.ts';
import styles from './controls.module.css';
import { ErrorReport } from './ErrorReport.tsx';
import type { MediaModel } from './model-groups.ts';
import { NodeModelPicker } from './NodeModelPicker.tsx';
import { NodePromptEditor } from './NodePromptEditor.tsx';
import { focusPrompt } from './prompt-cursor.ts';

interface GenerationControlsProps {
  id: string;
  mediaType: 'image' | 'video';
  choices: { models: readonly MediaModel[]; model: MediaModel | undefined };
  notice: ReactNode;
  /** Whatever the model lets one choose. */
  children: ReactNode;
  /** What else can be started. */
  action?: ReactNode;
}

/** What pictures and clips have in common: the prompt, the model and the way to start. */
export function GenerationControls(props: GenerationControlsProps) {
  const { id, mediaType, choices, notice, children, action } = props;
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
          mediaType={mediaType}
          recommendedModelIds={recommendedModelIds}
          onSelect={(modelId) => chooseModel(id, modelId)}
        />
        {children}
        <span className={styles.space} />
        {!isLoading && action}
        {!isLoading && (
          <Button
            testId="node-generate-button"
            look="primary"
            title="Generate"
            icon={<Play size={13} fill="currentColor" />}
            onClick={({ currentTarget }) => {
              const { nodes } = canvas.getState();
              const node = canvas.getNode(id);
              if (node && !saysEnough(node, indexNodes(nodes))) focusPrompt(currentTarget);
              generateNode(id);
            }}
          >
            Generate
          </Button>
        )}
      </div>
    </>
  );
}
