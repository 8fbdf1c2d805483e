import { cancelGeneration, useLiveStatus } from '../../generation/generate-node.ts';
import { formatQueueStageLabel } from '../../generation/queue-stage.ts';
import { useNodeField } from '../store.ts';
import { GenerationLoader } from './GenerationLoader.tsx';

interface NodeLoaderProps {
  id: string;
  /** Of several pictures that are made at once, the one that this loader stands for. */
  variation?: number;
}

/** What a node is waiting for, and the way to stop it while that is still possible. */
export function NodeLoader({ id, variation }: NodeLoaderProps) {
  const isQueued = useNodeField(id, 'status') === 'queued';
  const isCancelable = useNodeField(id, 'generationCancelable') === true;
  const prompt = useNodeField(id, 'prompt');
  const isDraft = useNodeField(id, 'videoMode') === 'draft-enhance';
  const live = useLiveStatus(id);

  const task = isDraft ? 'Enhancing draft' : 'Generating';
  const submitted = isCancelable
    ? 'Preparing · Preparing request'
    : `${task} · Submitted to provider`;
  const running = live ? formatQueueStageLabel(live, 'running') : submitted;
  return (
    <GenerationLoader
      label={isQueued ? 'Queued' : running}
      prompt={prompt}
      onCancel={isQueued || isCancelable ? () => cancelGeneration(id, variation) : undefined}
    />
  );
}
