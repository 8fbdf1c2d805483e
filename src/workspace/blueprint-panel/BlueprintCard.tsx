/*
 * Draws one saved blueprint as a card that can be clicked or dragged to place it, with buttons to
 * rename or delete it. Both ways of placing hand the id to the canvas code and close the side
 * panel, but in a different order. Renaming and deleting first set which question is open, and the
 * matching dialog then does the work. Promises from these actions go to showOutcome rather than
 * into the card's state, so their result doesn't depend on the card still being there.
 */
import { ArrowUpRight, Pencil, Trash2, Workflow } from 'lucide-react';
import { type FormEvent, useId, useState } from 'react';
import { appendCanvasImagePreview } from '../../../shared/canvas-image-preview.ts';
import { countWithNoun } from '../../../shared/count.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import {
  BLUEPRINT_TYPE,
  dragBlueprint,
  startPlacingBlueprint,
} from '../../canvas/blueprints/placing.ts';
import { UNNAMED_BLUEPRINT } from '../../document/files/blueprints.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { Button } from '../../ui/button.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { TextField } from '../../ui/text-field.tsx';
import {
  deleteBlueprint,
  type ListedBlueprint,
  renameBlueprint,
} from '../../workflow/blueprints.ts';
import { closeSidePanel } from '../side-panels/open-panel.ts';
import styles from './blueprint-panel.module.css';

const COVER_WIDTH = 512;

export function BlueprintCard({ blueprint }: { blueprint: ListedBlueprint }) {
  const { id, nodeCount, coverUrl, sourceGroupLabel, updatedAt, isSaving = false } = blueprint;
  // An empty name falls back too, not just a missing one. The rename field and the delete question
  // get this same text.
  const name = blueprint.name || UNNAMED_BLUEPRINT;
  const [question, setQuestion] = useState<'rename' | 'delete'>();
  // Clearing the question removes its dialog, so text typed into the rename field is dropped and
  // the next opening starts from the current name.
  const close = () => setQuestion(undefined);
  // Without a cover address this stays falsy, and the card shows the icon instead of a picture.
  const cover = coverUrl && resolveMediaUrl(coverUrl);
  // While the blueprint is being saved, placing, dragging, renaming and deleting are all disabled.
  // The data attribute is undefined rather than false, because React would write "false" into the
  // page and a selector for the bare attribute would still match.
  return (
    <li className={styles.card} data-saving={isSaving || undefined}>
      <button
        type="button"
        className={styles.use}
        disabled={isSaving}
        draggable={!isSaving}
        data-testid="blueprint-use-button"
        onClick={() => {
          // A click has no drag to keep alive, so the panel can close at once, before placing
          // starts.
          closeSidePanel();
          showOutcome(startPlacingBlueprint(id));
        }}
        onDragStart={({ dataTransfer }) => {
          // The browser accepts drag data only while dragstart is being handled, so the id is
          // written here at once and not after something awaited.
          dataTransfer.setData(BLUEPRINT_TYPE, id);
          dataTransfer.effectAllowed = 'copy';
          showOutcome(dragBlueprint(id));
          // The browser ends a drag when its element is removed, so the panel closes a moment later.
          setTimeout(closeSidePanel);
        }}
      >
        <span className={styles.cover}>
          {cover ? (
            <img src={appendCanvasImagePreview(cover, COVER_WIDTH)} alt="" draggable={false} />
          ) : (
            <Workflow size={24} strokeWidth={1.5} aria-hidden />
          )}
          {isSaving && <Spinner size={20} />}
        </span>
        <span className={styles.words}>
          <strong title={name}>{name}</strong>
          <small>
            {isSaving ? 'Saving...' : countWithNoun(nodeCount, 'node')}
            {sourceGroupLabel && sourceGroupLabel !== name && ` • ${sourceGroupLabel}`}
          </small>
        </span>
        <ArrowUpRight size={16} aria-hidden />
      </button>
      <footer>
        <small>{updatedAt ? new Date(updatedAt).toLocaleDateString() : 'Just now'}</small>
        <IconButton
          label="Rename blueprint"
          title="Rename blueprint"
          testId="blueprint-rename"
          disabled={isSaving}
          onClick={() => setQuestion('rename')}
        >
          <Pencil size={14} aria-hidden />
        </IconButton>
        <IconButton
          label="Delete blueprint"
          title="Delete blueprint"
          testId="blueprint-delete"
          disabled={isSaving}
          onClick={() => setQuestion('delete')}
        >
          <Trash2 size={14} aria-hidden />
        </IconButton>
      </footer>
      {question === 'rename' && <RenameQuestion id={id} name={name} onClose={close} />}
      {question === 'delete' && (
        <Dialog
          title={`Delete blueprint “${name}”?`}
          text="What was placed from it stays on its canvas."
          testId="blueprint-delete-question"
          onCancel={close}
        >
          <Button testId="blueprint-delete-cancel" onClick={close}>
            Cancel
          </Button>
          <Button
            testId="blueprint-delete-confirm"
            look="danger"
            onClick={() => {
              // The dialog goes away before the deletion has finished, so it can't be confirmed
              // twice.
              close();
              showOutcome(deleteBlueprint(id));
            }}
          >
            Delete
          </Button>
        </Dialog>
      )}
    </li>
  );
}

/**
 * onClose is called on cancelling and also on submitting, there before the new name is sent.
 */
interface RenameQuestionProps {
  id: string;
  name: string;
  onClose(): void;
}

/**
 * The field and the submit button sit in different parts of the dialog, so the field isn't inside
 * the form element. The generated id is given to both to tie them together, and it stays unique
 * with many cards on the page.
 */
function RenameQuestion({ id, name, onClose }: RenameQuestionProps) {
  const form = useId();
  const [text, setText] = useState(name);
  const rename = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    onClose();
    // The text is still readable after closing, since this handler keeps the value of its own
    // render. "  Intro " is sent as "Intro", while a field of blanks gives an empty string and
    // closes without renaming.
    const wanted = text.trim();
    if (wanted) showOutcome(renameBlueprint(id, wanted));
  };
  return (
    <Dialog
      title="Rename blueprint"
      field={
        <TextField
          id={`${form}-name`}
          label="Name"
          testId="blueprint-name"
          form={form}
          value={text}
          autoFocus
          onFocus={({ target }) => target.select()}
          onChange={setText}
        />
      }
      testId="blueprint-rename-question"
      onCancel={onClose}
    >
      <Button testId="blueprint-rename-cancel" look="quiet" onClick={onClose}>
        Cancel
      </Button>
      <form id={form} onSubmit={rename}>
        <Button testId="blueprint-rename-confirm" look="primary" type="submit">
          Rename
        </Button>
      </form>
    </Dialog>
  );
}
