import type { ReactNode } from 'react';
import type { MediaModel } from '../../models/model-groups.ts';
import { useQueueWait } from '../../queue/index.ts';
import { showResult } from '../actions/show-result.ts';
import { Hint } from './Hint.tsx';
import { useInputNotice } from './use-input-notice.ts';
import { useLostInput } from './use-lost-input.ts';
import { useModelNotice } from './use-model-notice.ts';

interface NodeNoticeProps {
  id: string;
  model: MediaModel | undefined;
  /** What the model still needs before it can generate. */
  need: ReactNode;
}

/** The most important messages about a node before it is generated. */
export function NodeNotice({ id, model, need }: NodeNoticeProps) {
  const aboutModel = useModelNotice(id, model);
  const aboutInputs = useInputNotice(id);
  const lost = useLostInput(id);
  const { reason, startNodeId } = useQueueWait(id);
  // A node that only "Generate" would start uses the settings of that moment, so it can still be
  // changed.
  const isPlanned = reason !== undefined && startNodeId !== id;
  if (isPlanned) {
    return (
      <Hint>
        Waits in the queue as it was ordered. A change here takes it out, and Generate puts it back.
      </Hint>
    );
  }
  if (need) return <Hint>{need}</Hint>;
  if (lost) {
    return (
      <Hint>
        {lost.reason}{' '}
        <button
          type="button"
          data-testid="node-lost-input-show"
          onClick={() => showResult(lost.stackId, lost.index)}
        >
          Show that one
        </button>
      </Hint>
    );
  }
  const told = [aboutInputs, aboutModel].filter(Boolean).join(' ');
  return told && <Hint>{told}</Hint>;
}
