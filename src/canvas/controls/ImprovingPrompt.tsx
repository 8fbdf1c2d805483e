/*
 * Holds the button that starts a prompt improvement and the cover that is shown while one runs.
 * The button gets its busy state and its action from the parent. The cover works out its step from
 * the clock and `startedAt` alone, so the texts don't report real progress, and the last one stays
 * until the cover is removed.
 */
import { Sparkle } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useNode } from '../../document/store.ts';
import { PromptInputButton } from '../../ui/prompt-input/prompt-input.tsx';
import light from '../../ui/running-light.module.css';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { hasImprovedPrompt } from '../actions/improve-prompt.ts';
import editor from './prompt-editor.module.css';

/**
 * Shown in this order, each for `STEP_MS` except the last, which has no end of its own.
 */
const IMPROVE_LOADING_STEPS = [
  'Reading input images',
  'Reading model skill',
  'Understanding request',
];
const STEP_MS = 900;

interface ImproveButtonProps {
  id: string;
  isBusy: boolean;
  onImprove(): void;
}

export function ImproveButton({ id, isBusy, onImprove }: ImproveButtonProps) {
  const node = useNode(id);
  // A node that is no longer in the store counts as not improved.
  const isImproved = node !== undefined && hasImprovedPrompt(node);
  return (
    <div className={editor.improve}>
      <Tooltip label="improve prompt">
        <PromptInputButton
          aria-label="Improve prompt"
          aria-pressed={isImproved}
          data-testid="node-improve-prompt"
          disabled={isBusy}
          onClick={onImprove}
        >
          <Sparkle size={14} fill={isImproved ? 'currentColor' : 'none'} />
        </PromptInputButton>
      </Tooltip>
    </div>
  );
}

interface ImprovingPromptProps {
  startedAt: number;
  /** Shown in place of the usual steps, unless it is empty. */
  loadingText: string;
}

/** Covers a prompt while it is being improved, and shows the current step. */
export function ImprovingPrompt({ startedAt, loadingText }: ImprovingPromptProps) {
  // A cover that is mounted midway starts at the right step, because the clock is read then.
  const [now, setNow] = useState(Date.now);
  // After 2000 ms this is floor(2000 / 900) = 2, the third text. A start that lies after `now`
  // gives 0 instead of a negative index.
  const step = Math.max(0, Math.floor((now - startedAt) / STEP_MS));
  // With its own loading text, or at the last step, nothing will change any more, so no timer is
  // set.
  const isLast = loadingText !== '' || step >= IMPROVE_LOADING_STEPS.length - 1;
  useEffect(() => {
    if (isLast) return;
    // Counted from the start and not from the last tick, so late timers don't add up. At 950 ms
    // the step is 1, the next begins at 1800, and 850 ms remain.
    const untilNext = startedAt + (step + 1) * STEP_MS - Date.now();
    // The extra millisecond puts the tick past the boundary. A tick within the same step would
    // leave `step` unchanged, the effect wouldn't run again, and the texts would stop.
    const timer = setTimeout(() => setNow(Date.now()), Math.max(untilNext, 0) + 1);
    return () => clearTimeout(timer);
  }, [startedAt, step, isLast]);
  return (
    <output className={`${editor.improving} ${light.light}`} aria-live="polite">
      {loadingText || IMPROVE_LOADING_STEPS[Math.min(step, IMPROVE_LOADING_STEPS.length - 1)]}
    </output>
  );
}
