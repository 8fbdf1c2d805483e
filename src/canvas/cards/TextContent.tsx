import { Image, Maximize2, Minimize2, PenLine, Video } from 'lucide-react';
import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { canvas, isOnlySelected, useNodeField } from '../../document/store.ts';
import { Button } from '../../ui/button.tsx';
import { isTextEntryTarget } from '../../ui/key-target.ts';
import { Spinner } from '../../ui/spinner.tsx';
import { analyzeAgain } from '../actions/analyze-image.ts';
import { withoutFailure } from '../actions/dismiss-error.ts';
import { textToImage } from '../actions/text-to-image.ts';
import { textToVideo } from '../actions/text-to-video.ts';
import { writeContent } from '../actions/write-content.ts';
import { focusCard, isReachedByKey } from '../focus/card-focus.ts';
import { writeOnSecondClick } from '../gestures/write-on-second-click.ts';
import { CardBody } from './CardBody.tsx';
import styles from './text-content.module.css';

/** A text node: first the choice of what to do with it, then the field with its text. */
export function TextContent({ id }: { id: string }) {
  const isWriting = useNodeField(id, 'textMode') === 'editing';
  const isLoading = useNodeField(id, 'status') === 'loading';
  if (!isWriting) return <Suggestions id={id} />;
  return isLoading ? <Analyzing id={id} /> : <Writing id={id} />;
}

const Analyzing = ({ id }: { id: string }) => (
  <CardBody id={id}>
    <div className={styles.analyzing} role="status">
      <Spinner />
      Analyzing.
    </div>
  </CardBody>
);

const suggestions = [
  { action: writeContent, Icon: PenLine },
  { action: textToVideo, Icon: Video },
  { action: textToImage, Icon: Image },
];

function Suggestions({ id }: { id: string }) {
  return (
    <CardBody id={id}>
      <div className={styles.suggestions}>
        <p>Try to:</p>
        {suggestions.map(({ action, Icon }) => (
          <Button
            key={action.id}
            testId={`text-node-${action.id}`}
            look="quiet"
            icon={<Icon size={14} />}
            onClick={() => action.run({ nodeIds: [id] })}
          >
            {action.label}
          </Button>
        ))}
      </div>
    </CardBody>
  );
}

/** Why the picture could not be put into words. Gone as soon as the person writes some. */
function AnalysisTrouble({ id }: { id: string }) {
  const message = useNodeField(id, 'errorMessage');
  if (!message) return null;
  return (
    <div className={styles.trouble} data-testid="text-node-trouble">
      <p role="alert">{message}</p>
      <Button testId="text-node-try-again" onClick={() => analyzeAgain(id)}>
        Try again
      </Button>
    </div>
  );
}

/**
 * Puts the cursor into the field when a person opened it to write: not when it has words already, as that of
 * a copy, and not while the person is writing in another text.
 */
const focusIfSelected = (field: HTMLTextAreaElement | null) => {
  // Whoever enters the field by keyboard goes on where the text ends.
  field?.setSelectionRange(field.value.length, field.value.length);
  if (field?.value || isTextEntryTarget(document.activeElement)) return;
  const nodeId = field?.closest<HTMLElement>('[data-node-id]')?.dataset.nodeId;
  // Whoever goes from card to card by keyboard isn't writing yet.
  if (!nodeId || isReachedByKey(nodeId)) return;
  if (isOnlySelected(canvas.getState(), nodeId)) field?.focus();
};

/** With words of the person's own, a failed analysis no longer matters. */
const write =
  (prompt: string) =>
  (text: WorkflowNode): NodePatch => ({ ...(text.errorMessage && withoutFailure(text)), prompt });

function Writing({ id }: { id: string }) {
  const prompt = useNodeField(id, 'prompt') ?? '';
  const isExpanded = useNodeField(id, 'isPromptExpanded') ?? false;
  const Icon = isExpanded ? Minimize2 : Maximize2;
  return (
    <CardBody id={id}>
      <div className={styles.writing}>
        <textarea
          aria-label="Text"
          data-testid="text-node-input"
          placeholder="Write your text content here..."
          ref={focusIfSelected}
          className={isExpanded ? styles.tall : undefined}
          value={prompt}
          onChange={(event) =>
            canvas.edit({ kind: 'patch', id, patch: write(event.target.value) }, `prompt:${id}`)
          }
          onBlur={canvas.endStep}
          onKeyDown={(event) => event.key === 'Escape' && focusCard(id)}
          {...writeOnSecondClick}
          onWheel={(event) => event.stopPropagation()}
        />
        {!prompt && <AnalysisTrouble id={id} />}
        <Button
          testId="text-node-expand"
          look="quiet"
          icon={<Icon size={13} />}
          title={isExpanded ? 'Shrink text area' : 'Expand text area'}
          onClick={() =>
            canvas.edit({ kind: 'patch', id, patch: { isPromptExpanded: !isExpanded } })
          }
        >
          {isExpanded ? 'Shrink' : 'Expand'}
        </Button>
      </div>
    </CardBody>
  );
}
