/*
 * Shows the controls for editing a library reference in two forms: a style gets the full
 * generation controls, other references only the prompt editor. Both end in the same Cancel and
 * Save buttons and the same message about trouble. The state of the edit is read from
 * `useReferenceEdit`, while the node's id is used to ask about its work and its picture.
 */
import { getStyleChoices } from '../../../shared/models/image-choices.ts';
import { useIsAtWork } from '../../document/store.ts';
import { useShownPicture } from '../../document/use-shown-picture.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { Button } from '../../ui/button.tsx';
import { Notice } from '../../ui/notice.tsx';
import { changeSettings } from '../actions/change-settings.ts';
import { cancelReferenceEdit, saveReferenceEdit } from '../references/finish-edit.ts';
import { useReferenceEdit } from '../references/reference-edit.ts';
import styles from './controls.module.css';
import { GenerationControls } from './GenerationControls.tsx';
import { NodePromptEditor } from './NodePromptEditor.tsx';
import { ThinkingToggle } from './ThinkingToggle.tsx';
import { useImageSettings } from './use-image-settings.ts';

/** The controls of a style, whose picture is generated from its description. */
export function StyleControls({ id }: { id: string }) {
  // `getStyleChoices` takes the place of a choice function for ordinary pictures, so a style is
  // offered its own set of models and options.
  const { choices, settings } = useImageSettings(id, getStyleChoices);
  return (
    <>
      <GenerationControls
        id={id}
        mediaType="image"
        choices={choices}
        endButtons={<EditButtons id={id} />}
      >
        {choices.extra.thinkingLevels && (
          <ThinkingToggle
            level={settings.thinkingLevel}
            onChange={(thinkingLevel) => changeSettings(id, { thinkingLevel })}
          />
        )}
      </GenerationControls>
      <SaveTrouble />
    </>
  );
}

/**
 * Both the Save button and submitting the prompt in `ReferenceControls` end up here. For a style,
 * submitting isn't wired to saving.
 */
const save = () => showOutcome(saveReferenceEdit());

/** The controls of other references: only the description can be edited, the picture stays. */
export const ReferenceControls = ({ id }: { id: string }) => (
  <>
    <NodePromptEditor id={id} onSubmit={save} />
    <div className={styles.row}>
      <span className={styles.space} />
      <EditButtons id={id} saveLook="primary" />
    </div>
    <SaveTrouble />
  </>
);

/**
 * In the row of a style, Save has no special look; where nothing can be generated, the caller
 * makes it the primary button.
 */
function EditButtons({ id, saveLook }: { id: string; saveLook?: 'primary' }) {
  // The flag may be unset, so comparing with true gives a plain boolean.
  const isSaving = useReferenceEdit((edit) => edit.isSaving === true);
  const isAtWork = useIsAtWork(id);
  // Save stays disabled until the node shows a picture, and also while the node is at work or a
  // save is running.
  const hasPicture = useShownPicture(id) !== undefined;
  return (
    <>
      <Button testId="reference-edit-cancel" look="quiet" onClick={cancelReferenceEdit}>
        Cancel
      </Button>
      <Button
        testId="reference-edit-save"
        look={saveLook}
        title="Changes it in your library and on all of its nodes"
        disabled={isSaving || isAtWork || !hasPicture}
        onClick={save}
      >
        {isSaving ? 'Saving...' : 'Save'}
      </Button>
    </>
  );
}

/**
 * The alert element appears together with its text and is gone when the edit has no trouble.
 */
function SaveTrouble() {
  const trouble = useReferenceEdit((edit) => edit.trouble);
  return (
    trouble && (
      <div role="alert" className={styles.trouble}>
        <Notice testId="reference-edit-trouble">{trouble}</Notice>
      </div>
    )
  );
}
