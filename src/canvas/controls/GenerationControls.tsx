import { Play } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { useNodeField } from '../../document/store.ts';
import type { MediaModel } from '../../models/model-groups.ts';
import { USE_EXAMPLE_PROMPT, useIsGenerationBlocked } from '../../queue/generation-gate.ts';
import { Button } from '../../ui/button.tsx';
import { chooseModel } from '../actions/choose-model.ts';
import { adjustPromptToModel, canImprovePrompt, improvePrompt } from '../actions/improve-prompt.ts';
import styles from './controls.module.css';
import { ErrorReport } from './ErrorReport.tsx';
import { generateFrom } from './generate-from.ts';
import { Hint } from './Hint.tsx';
import { NodeModelPicker } from './NodeModelPicker.tsx';
import { NodeNotice } from './NodeNotice.tsx';
import { NodePromptEditor } from './NodePromptEditor.tsx';

interface GenerationControlsProps {
  id: string;
  mediaType: 'image' | 'video';
  choices: { models: readonly MediaModel[]; model: MediaModel | undefined };
  /** What the model still needs before it can generate, such as a certain input. */
  need?: ReactNode;
  /** The options of the model. */
  children: ReactNode;
  /** Another button beside "Generate". */
  action?: ReactNode;
  /** The buttons that end an edit, such as "Save" and "Cancel". */
  endButtons?: ReactNode;
}

/** The controls that images and videos share: the prompt, the model and the button to generate. */
export function GenerationControls(props: GenerationControlsProps) {
  const { id, mediaType, choices, need, children, action, endButtons } = props;
  const recommendedModelIds = useNodeField(id, 'recommendedModelIds');
  const isLoading = useNodeField(id, 'status') === 'loading';
  const generationBlocked = useIsGenerationBlocked(id);
  const type = useNodeField(id, 'type');
  const { models } = choices;
  // Read with the controls that generate: it says which model is used, and who pays.
  const noticeId = useId();
  return (
    <>
      <NodePromptEditor
        id={id}
        describedBy={noticeId}
        onImprove={type && canImprovePrompt(type) ? () => improvePrompt(id, models) : undefined}
      />
      <div className={styles.row}>
        <NodeModelPicker
          models={models}
          currentModel={choices.model}
          mediaType={mediaType}
          recommendedModelIds={recommendedModelIds}
          onSelect={(modelId) => {
            chooseModel(id, modelId);
            adjustPromptToModel(id, models);
          }}
        />
        {children}
        <span className={styles.space} />
        {endButtons}
        {!isLoading && action}
        {isLoading ? (
          <Hint>What you change now counts for the next one.</Hint>
        ) : (
          <Button
            testId="node-generate-button"
            look="primary"
            title={generationBlocked ? USE_EXAMPLE_PROMPT : 'Generate'}
            aria-describedby={generationBlocked ? undefined : noticeId}
            disabled={generationBlocked}
            icon={<Play size={13} fill="currentColor" />}
            onClick={({ currentTarget }) => generateFrom(id, currentTarget)}
          >
            Generate
          </Button>
        )}
      </div>
      {/* Messages stand below the controls, so that no control moves away from under the pointer. */}
      <ErrorReport id={id} />
      <div id={noticeId} className={styles.notices}>
        <NodeNotice id={id} model={choices.model} need={need} />
      </div>
    </>
  );
}
