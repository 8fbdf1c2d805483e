/*
 * Draws up to two buttons beside a prompt: voice input if the caller passes `onDictate`, and
 * resizing if `canResize` is set. The size isn't kept here: a press writes `isPromptExpanded` to
 * the node, and the button goes by what `isExpanded` says.
 */
import { Maximize2, Mic, Minimize2 } from 'lucide-react';
import { canvas } from '../../document/store.ts';
import { PromptInputButton } from '../../ui/prompt-input/prompt-input.tsx';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import editor from './prompt-editor.module.css';

interface PromptToolsProps {
  id: string;
  /**
   * A press writes the opposite of this, so it has to agree with the node's stored value.
   */
  isExpanded: boolean;
  canResize: boolean;
  /** Starts voice input. Undefined where no microphone can be used. */
  onDictate: (() => void) | undefined;
}

/** The buttons at the right edge of a node's prompt. */
export function PromptTools({ id, isExpanded, canResize, onDictate }: PromptToolsProps) {
  // Icon and label tell what a press will do, not the present state: an expanded prompt offers to
  // shrink.
  const Icon = isExpanded ? Minimize2 : Maximize2;
  const label = isExpanded ? 'Shrink prompt' : 'Expand prompt';
  return (
    <div className={editor.tools}>
      {onDictate && (
        <Tooltip label="voice input">
          <PromptInputButton
            aria-label="Start voice input"
            data-testid="node-voice-input-button"
            onClick={onDictate}
          >
            <Mic size={14} />
          </PromptInputButton>
        </Tooltip>
      )}
      {canResize && (
        <Tooltip label={label}>
          <PromptInputButton
            aria-label={label}
            data-testid="node-prompt-expand"
            onClick={() =>
              canvas.edit({ kind: 'patch', id, patch: { isPromptExpanded: !isExpanded } })
            }
          >
            <Icon size={14} />
          </PromptInputButton>
        </Tooltip>
      )}
    </div>
  );
}
