import { Maximize2, Minimize2, PenLine } from 'lucide-react';
import { Button } from '../../ui/button.tsx';
import { textToImage } from '../actions/text-to-image.ts';
import { writeContent } from '../actions/write-content.ts';
import { canvas, useNode } from '../store.ts';
import styles from './text-content.module.css';

/** A text that feeds its children: first what to do with it, then the words themselves. */
export function TextContent({ id }: { id: string }) {
  const isWriting = useNode(id)?.textMode === 'editing';
  return isWriting ? <Writing id={id} /> : <Suggestions id={id} />;
}

function Suggestions({ id }: { id: string }) {
  return (
    <div className={styles.suggestions}>
      <p>Try to:</p>
      {[writeContent, textToImage].map((action) => (
        <Button
          key={action.id}
          testId={`text-node-${action.id}`}
          look="quiet"
          icon={<PenLine size={14} />}
          onPointerDown={(event) => event.stopPropagation()}
          onClick={() => action.run({ nodeIds: [id] })}
        >
          {action.label}
        </Button>
      ))}
    </div>
  );
}

/** The field takes the focus when somebody asked to write, not when it scrolls into view. */
const focusIfSelected = (field: HTMLTextAreaElement | null) => {
  const { selectedNodeIds } = canvas.getState();
  const nodeId = field?.closest<HTMLElement>('[data-node-id]')?.dataset.nodeId;
  if (selectedNodeIds.length === 1 && selectedNodeIds[0] === nodeId) field?.focus();
};

function Writing({ id }: { id: string }) {
  const prompt = useNode(id)?.prompt ?? '';
  const isExpanded = useNode(id)?.isPromptExpanded ?? false;
  const Icon = isExpanded ? Minimize2 : Maximize2;
  return (
    <div className={styles.writing}>
      <textarea
        aria-label="Text"
        data-testid="text-node-input"
        placeholder="Write your text content here..."
        ref={focusIfSelected}
        className={isExpanded ? styles.tall : undefined}
        value={prompt}
        onChange={(event) =>
          canvas.edit({ kind: 'patch', id, patch: { prompt: event.target.value } }, `prompt:${id}`)
        }
        onBlur={canvas.endStep}
        onPointerDown={(event) => event.stopPropagation()}
        onWheel={(event) => event.stopPropagation()}
      />
      <Button
        testId="text-node-expand"
        look="quiet"
        icon={<Icon size={13} />}
        title={isExpanded ? 'Shrink text area' : 'Expand text area'}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={() => canvas.edit({ kind: 'patch', id, patch: { isPromptExpanded: !isExpanded } })}
      >
        {isExpanded ? 'Shrink' : 'Expand'}
      </Button>
    </div>
  );
}
