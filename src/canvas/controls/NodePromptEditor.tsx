/*
 * Runs the prompt field of a node. Typing, dictation and chosen mentions all go through `write`
 * into the canvas store, and the text comes back from there by `useNodeField`. Code that inserts
 * text first leaves the wanted cursor position in a ref, which a layout effect applies after the
 * render. A key is tried as the submit shortcut, then by the mention menu, and last as Escape,
 * which moves the focus to the card. During dictation or improvement the field is read-only.
 */
import {
  type CSSProperties,
  type KeyboardEvent,
  useCallback,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { canRunNode, isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { canvas, useNodeField } from '../../document/store.ts';
import {
  forgetPromptImprovementFailure,
  getPromptImprovementFailure,
} from '../../models/prompt-improvements.ts';
import { Notice } from '../../ui/notice.tsx';
import { speak } from '../../ui/spoken-news.tsx';
import { TooltipGroup } from '../../ui/tooltip/TooltipGroup.tsx';
import { useDictation } from '../../voice/use-dictation.ts';
import { VoiceRecorderOverlay } from '../../voice/VoiceRecorderOverlay.tsx';
import { rememberProject } from '../../workflow/home.ts';
import { useReferenceAssets } from '../../workflow/reference-assets.ts';
import { focusCard } from '../focus/card-focus.ts';
import { AssetMentionMenu } from './AssetMentionMenu.tsx';
import { useConnectedPictures } from './connected-names.ts';
import { generateFrom } from './generate-from.ts';
import { ImproveButton, ImprovingPrompt } from './ImprovingPrompt.tsx';
import {
  findCandidates,
  findMention,
  type Mention,
  type MentionCandidate,
  replaceMention,
} from './mentions.ts';
import { PromptChips } from './PromptChips.tsx';
import { PromptTools } from './PromptTools.tsx';
import editor from './prompt-editor.module.css';
import { listMentions, withChip } from './reference-assets.ts';
import { useOverflow } from './use-overflow.ts';
import { usePromptImprovement } from './use-prompt-improvement.ts';

/**
 * The heights of the field in lines, handed to the stylesheet as `--lines`.
 */
const LINES = 4;
const LINES_EXPANDED = 12;

interface NodePromptEditorProps {
  id: string;
  /** The element with what has to be known before Ctrl+Enter. */
  describedBy?: string;
  /** Called for Ctrl+Enter or Command+Enter: generates, or saves a reference. */
  onSubmit?(): void;
  /** Improves the prompt. Undefined where that isn't possible. */
  onImprove?(): void;
}

/**
 * The prompt field of a node. Each letter is stored at once; all typing until the field loses the focus
 * is one undo step.
 */
export function NodePromptEditor({ id, describedBy, onSubmit, onImprove }: NodePromptEditorProps) {
  const prompt = useNodeField(id, 'prompt') ?? '';
  const isExpanded = useNodeField(id, 'isPromptExpanded') ?? false;
  const field = useRef<HTMLTextAreaElement>(null);
  // Whoever enters the field by keyboard goes on where the text ends.
  const cursor = useRef<number | undefined>(prompt.length);
  // Tells whether the text needs more room. An expanded field can be resized regardless, or a
  // short text would leave no way to shrink it again.
  const overflow = useOverflow(field, prompt, isExpanded);
  const mentions = useMentions(id);
  // Ties the field to the menu for screen readers: the third candidate is announced through the id
  // `${menuId}-2`.
  const menuId = useId();
  const { improvement, failure } = usePromptImprovement(id);

  // Edits with the same mark belong to one undo step until `endStep` is called. The id keeps the
  // steps of different nodes apart.
  const mark = `prompt:${id}`;
  const write = (prompt: string) => {
    // A failure message is about the old text, so any change to the prompt drops it.
    forgetPromptImprovementFailure(id);
    // An empty prompt is no longer an improved one.
    const patch = prompt ? { prompt } : { prompt, ...withoutImprovement };
    canvas.edit({ kind: 'patch', id, patch }, mark);
  };
  // Held from this render for `read` to compare. If the store's value has changed since, `read`
  // answers undefined, so dictation doesn't take up a node that merely has the same id.
  const { openings } = canvas.getState();
  const dictation = useDictation(field, {
    read: () => (canvas.getState().openings === openings ? canvas.getNode(id)?.prompt : undefined),
    write(text, next) {
      // Set before the text is stored, because the layout effect needs it as soon as the new text
      // is rendered.
      cursor.current = next;
      write(text);
      // Closes the undo step, so what is typed next can be undone without losing the dictated
      // words.
      canvas.endStep();
    },
    // The project is noted now, and the returned function may run later. It changes the stored
    // project only when that one is no longer open.
    rememberPlace() {
      const itsProject = rememberProject();
      return (change) => {
        // A function and not a finished text, so the change is applied to the prompt the stored
        // node has by then.
        const patch = ({ prompt }: WorkflowNode) => ({ prompt: change(prompt) });
        if (!itsProject.isOpen()) void itsProject.changeStored({ kind: 'patch', id, patch });
      };
    },
  });

  function choose({ words, chip }: MentionCandidate) {
    const node = canvas.getNode(id);
    // The menu may have closed or the node may have been deleted before the choice arrives.
    if (!mentions.mention || !node) return;
    const { text, cursor: next } = replaceMention(prompt, mentions.mention, words);
    cursor.current = next;
    write(text);
    if (chip) {
      // Uses the same mark as the text, so one undo takes back both the words and the chip. `node`
      // was read before the text was written, but the patch holds just the chips and leaves the
      // new prompt alone.
      canvas.edit({ kind: 'patch', id, patch: { promptChips: withChip(node, chip) } }, mark);
    }
    mentions.close();
    // Choosing with the pointer can take the focus away from the field, and typing should go on
    // there.
    field.current?.focus();
  }
  // After text was inserted by code, React puts the cursor at the end, so it is set again.
  useLayoutEffect(() => {
    // The effect has no dependencies and runs after every render. Clearing the ref below makes
    // each position count once, so it doesn't disturb normal typing. Position 0 is valid, hence
    // the comparison with undefined.
    if (cursor.current === undefined) return;
    field.current?.setSelectionRange(cursor.current, cursor.current);
    cursor.current = undefined;
  });

  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    // Keeps typed keys from the key handlers of the elements around the editor.
    event.stopPropagation();
    // Tested before the mention menu, so Ctrl+Enter submits even while a candidate is highlighted.
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      // A key that is held down would order again as soon as each result is there.
      if (event.repeat) return;
      if (onSubmit) onSubmit();
      else {
        generateFrom(id, event.currentTarget);
        // Read again after the call, so "Generating" is spoken only if the node is at work by
        // then.
        const node = canvas.getNode(id);
        if (node && isNodeAtWork(node)) speak('Generating');
      }
    } else if (mentions.handleKey(event.key, choose)) event.preventDefault();
    else if (event.key === 'Escape') focusCard(id);
  };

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
      <div className={editor.words}>
        {onImprove && (
          <ImproveButton
            id={id}
            isBusy={dictation.isBusy || improvement !== null}
            onImprove={() => {
              onImprove();
              // Catches a failure that is known as soon as the call returns. One that comes later
              // shows its message without moving the focus.
              if (getPromptImprovementFailure(id)) field.current?.focus();
            }}
          />
        )}
        <div className={editor.frame} data-improvable={onImprove && true} {...overflow.edges}>
          <textarea
            ref={field}
            className={editor.field}
            style={{ '--lines': isExpanded ? LINES_EXPANDED : LINES } as CSSProperties}
            aria-label="Prompt"
            aria-describedby={describedBy}
            aria-controls={mentions.mention ? menuId : undefined}
            aria-activedescendant={
              mentions.candidates.length > 0 ? `${menuId}-${mentions.highlighted}` : undefined
            }
            data-testid="node-prompt-input"
            placeholder="Enter your prompt..."
            spellCheck={false}
            value={prompt}
            readOnly={dictation.isBusy || improvement !== null}
            onChange={({ target }) => {
              write(target.value);
              if (dictation.error) dictation.cancel();
              // Takes the text from the event, since `prompt` still has the value from before this
              // letter.
              mentions.read(target.value, target.selectionStart);
            }}
            onScroll={overflow.measure}
            onKeyDown={handleKey}
            onKeyUp={(event) => event.stopPropagation()}
            onBlur={canvas.endStep}
          />
        </div>
        <PromptTools
          id={id}
          isExpanded={isExpanded}
          canResize={isExpanded || overflow.isOverflowing}
          onDictate={dictation.supported ? dictation.start : undefined}
        />
      </div>
      {improvement && <ImprovingPrompt {...improvement} />}
      {dictation.isBusy && (
        <VoiceRecorderOverlay
          levelsRef={dictation.levelsRef}
          field={field}
          isStarting={dictation.isStarting}
          isTranscribing={dictation.isTranscribing}
          trouble={dictation.trouble}
          cancelOnLeft
          onConfirm={dictation.confirm}
          onCancel={dictation.cancel}
        />
      )}
      {(dictation.error || failure) && (
        <div role="alert">
          {dictation.error && <Notice testId="node-voice-error">{dictation.error}</Notice>}
          {failure && <Notice testId="node-improve-error">{failure}</Notice>}
        </div>
      )}
    </TooltipGroup>
  );
}

/**
 * Goes into the same patch as the emptied prompt, so undoing brings back the text together with
 * its improved state. The recommended models go too, as they belonged to the old text.
 */
const withoutImprovement = {
  promptImproved: false,
  recommendedModelIds: [],
  lastImprovedPrompt: undefined,
};

/**
 * Tracks the mention at the cursor and the highlighted candidate. The candidates are worked out
 * anew on each render, so they follow changes to the connected pictures or the library while the
 * menu is open.
 */
function useMentions(id: string) {
  const pictures = useConnectedPictures(id);
  const library = useReferenceAssets(({ assets }) => assets);
  const assets = useMemo(() => listMentions(library), [library]);
  const [mention, setMention] = useState<Mention>();
  const [highlighted, highlight] = useState(0);
  // Connected pictures are passed in ahead of the library's assets.
  const candidates = mention ? findCandidates([...pictures, ...assets], mention.query) : [];
  const close = useCallback(() => setMention(undefined), []);

  return {
    mention,
    candidates,
    highlighted,
    highlight,
    close,
    read(text: string, cursor: number) {
      const node = canvas.getNode(id);
      // Only the prompt of a node that can be generated may refer to other pictures.
      setMention(node && canRunNode(node) ? findMention(text, cursor) : undefined);
      // Another query can give a shorter list, in which the old position might not exist.
      highlight(0);
    },
    /** Answers whether the menu has handled the key. */
    handleKey(key: string, choose: (candidate: MentionCandidate) => void) {
      // Without a match, as in "black/white", there is no menu to be seen.
      const chosen = candidates[highlighted];
      // Answering false leaves the key to the caller: Escape then leaves the field, and Enter
      // makes a line break.
      if (!chosen) return false;
      // Stops at the ends and doesn't wrap around. With three candidates, pressing down at index 2
      // stays at 2.
      if (key === 'ArrowDown') highlight(Math.min(highlighted + 1, candidates.length - 1));
      else if (key === 'ArrowUp') highlight(Math.max(highlighted - 1, 0));
      else if (key === 'Escape') close();
      else if (key === 'Enter') choose(chosen);
      else return false;
      // The caller then prevents the default, so Enter adds no line break and the arrows don't
      // move the text cursor.
      return true;
    },
  };
}
