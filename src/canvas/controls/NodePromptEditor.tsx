import { Maximize2, Minimize2 } from 'lucide-react';
import {
  type CSSProperties,
  type KeyboardEvent,
  useCallback,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { PromptInputButton } from '../../ui/prompt-input/prompt-input.tsx';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { TooltipGroup } from '../../ui/tooltip/TooltipGroup.tsx';
import { canvas, useNodeField } from '../store.ts';
import { AssetMentionMenu } from './AssetMentionMenu.tsx';
import { useConnectedPictures } from './connected-names.ts';
import {
  findCandidates,
  findMention,
  type Mention,
  type MentionCandidate,
  replaceMention,
} from './mentions.ts';
import { PromptChips } from './PromptChips.tsx';
import { focusPanel } from './prompt-cursor.ts';
import editor from './prompt-editor.module.css';
import { useReferenceAssets, withChip } from './reference-assets.ts';
import { useOverflow } from './use-overflow.ts';

const LINES = 4;
const LINES_EXPANDED = 12;

/** The prompt of a node. Each letter is on the canvas at once; a stay in the field is one undo step. */
export function NodePromptEditor({ id }: { id: string }) {
  const prompt = useNodeField(id, 'prompt') ?? '';
  const isExpanded = useNodeField(id, 'isPromptExpanded') ?? false;
  const field = useRef<HTMLTextAreaElement>(null);
  const cursor = useRef<number>(undefined);
  const overflow = useOverflow(field, prompt, isExpanded);
  const mentions = useMentions(id);
  const menuId = useId();

  const mark = `prompt:${id}`;
  const write = (text: string) => canvas.edit({ kind: 'patch', id, patch: { prompt: text } }, mark);

  function choose({ words, chip }: MentionCandidate) {
    const node = canvas.getNode(id);
    if (!mentions.mention || !node) return;
    const { text, cursor: next } = replaceMention(prompt, mentions.mention, words);
    cursor.current = next;
    write(text);
    if (chip) {
      canvas.edit({ kind: 'patch', id, patch: { promptChips: withChip(node, chip) } }, mark);
    }
    mentions.close();
    field.current?.focus();
  }
  // Text that is written from outside would leave the cursor at the end.
  useLayoutEffect(() => {
    if (cursor.current === undefined) return;
    field.current?.setSelectionRange(cursor.current, cursor.current);
    cursor.current = undefined;
  });

  const handleKey = (event: KeyboardEvent) => {
    event.stopPropagation();
    if (mentions.handleKey(event.key, choose)) event.preventDefault();
    else if (event.key === 'Escape') focusPanel(event.currentTarget);
  };

  const canResize = isExpanded || overflow.isOverflowing;
  const Icon = isExpanded ? Minimize2 : Maximize2;
  const label = isExpanded ? 'Shrink prompt' : 'Expand prompt';
  return (
    <TooltipGroup className={editor.editor} data-testid="node-prompt-editor" data-ph-mask>
      <PromptChips id={id} />
      {mentions.mention && (
        <AssetMentionMenu
          id={menuId}
          candidates={mentions.candidates}
          highlighted={mentions.highlighted}
          onHighlight={mentions.highlight}
          onChoose={choose}
          onClose={mentions.close}
        />
      )}
      <div className={editor.frame} {...overflow.edges}>
        <textarea
          ref={field}
          className={editor.field}
          data-resizable={canResize || undefined}
          style={{ '--lines': isExpanded ? LINES_EXPANDED : LINES } as CSSProperties}
          aria-label="Prompt"
          aria-controls={mentions.mention ? menuId : undefined}
          aria-activedescendant={
            mentions.candidates.length > 0 ? `${menuId}-${mentions.highlighted}` : undefined
          }
          data-testid="node-prompt-input"
          placeholder="Enter your prompt..."
          spellCheck={false}
          value={prompt}
          onChange={({ target }) => {
            write(target.value);
            mentions.read(target.value, target.selectionStart);
          }}
          onScroll={overflow.measure}
          onKeyDown={handleKey}
          onKeyUp={(event) => event.stopPropagation()}
          onBlur={canvas.endStep}
        />
      </div>
      {canResize && (
        <Tooltip label={label} className={editor.expand}>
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
    </TooltipGroup>
  );
}

function useMentions(id: string) {
  const pictures = useConnectedPictures(id);
  const assets = useReferenceAssets();
  const [mention, setMention] = useState<Mention>();
  const [highlighted, highlight] = useState(0);
  const candidates = mention ? findCandidates([...pictures, ...assets], mention.query) : [];
  const close = useCallback(() => setMention(undefined), []);

  return {
    mention,
    candidates,
    highlighted,
    highlight,
    close,
    read(text: string, cursor: number) {
      setMention(findMention(text, cursor));
      highlight(0);
    },
    /** Whether the key was for the menu. */
    handleKey(key: string, choose: (candidate: MentionCandidate) => void) {
      if (!mention) return false;
      const chosen = candidates[highlighted];
      if (key === 'ArrowDown') highlight(Math.min(highlighted + 1, candidates.length - 1));
      else if (key === 'ArrowUp') highlight(Math.max(highlighted - 1, 0));
      else if (key === 'Escape') close();
      else if (key === 'Enter' && chosen) choose(chosen);
      else return key === 'Enter';
      return true;
    },
  };
}
