import { type ReactNode, useState } from 'react';
import { useNodeField } from '../../document/store.ts';
import {
  cancelGeneration,
  cancelUnsent,
  generateNode,
  useQueueWait,
  useRunPrompt,
} from '../../queue/index.ts';
import { LATE_RESULT } from '../../queue/queue-stage.ts';
import { GenerationLoader, LoaderButton } from './GenerationLoader.tsx';
import { useOrderWords } from './order-words.ts';
import { useRunningLabel } from './running-label.ts';

interface NodeLoaderProps {
  id: string;
  /** The number of the picture that this loader stands for, when several are made at once. */
  variation?: number;
  /** What the inputs behind the loader are used for, shown while the node waits in the queue. */
  inputs?: ReactNode;
}

/** The progress of a node's generation, with the button to cancel it. */
export function NodeLoader({ id, variation, inputs }: NodeLoaderProps) {
  const isQueued = useNodeField(id, 'status') === 'queued';
  return isQueued ? (
    <QueuedLoader id={id} inputs={inputs} />
  ) : (
    <RunningLoader id={id} variation={variation} />
  );
}

function QueuedLoader({ id, inputs }: NodeLoaderProps) {
  const prompt = useNodeField(id, 'prompt');
  const { reason, startNodeId, startLabel } = useQueueWait(id);
  const orderWords = useOrderWords(startNodeId);
  return (
    <GenerationLoader
      label="Queued"
      prompt={prompt}
      note={reason && `${reason}.`}
      inputs={inputs}
      isWaiting
      onCancel={() => cancelGeneration(id)}
    >
      {startNodeId && (
        <LoaderButton
          testId="queue-wait-start"
          title={orderWords}
          onPress={() => generateNode(startNodeId)}
        >
          {startLabel}
        </LoaderButton>
      )}
    </GenerationLoader>
  );
}

function RunningLoader({ id, variation }: NodeLoaderProps) {
  const prompt = useNodeField(id, 'prompt');
  const words = useRunPrompt(id) ?? prompt;
  const label = useRunningLabel(id);
  const [isLeaving, setLeaving] = useState(false);

  if (isLeaving) {
    return (
      <GenerationLoader label="Stop waiting?" note={LATE_RESULT}>
        <LoaderButton testId="generation-keep-waiting" onPress={() => setLeaving(false)} autoFocus>
          Keep waiting
        </LoaderButton>
        <LoaderButton
          testId="generation-stop-waiting"
          onPress={() => cancelGeneration(id, variation)}
        >
          Stop waiting
        </LoaderButton>
      </GenerationLoader>
    );
  }
  return (
    <GenerationLoader
      label={label}
      prompt={words}
      // Once the provider has the order, cancelling may still cost money, so the person is asked.
      onCancel={async () => setLeaving(!(await cancelUnsent(id, variation)))}
    />
  );
}
