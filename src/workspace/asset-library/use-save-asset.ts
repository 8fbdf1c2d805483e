import { useRef, useState } from 'react';
import { messageOf } from '../../../shared/failure.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { closeCreateAsset } from '../../ui/open-view.ts';
import { type AssetForm, saveAsset } from './save-asset.ts';

const CLOSES_AFTER_MS = 700;
const FAILED_FOR_MS = 1800;

export type SavingStatus = 'idle' | 'saving' | 'success' | 'error';

/** Saves what was filled in, even if the form is closed meanwhile. `form` is the ref for its element. */
export function useSaveAsset(node: WorkflowNode) {
  const [status, setStatus] = useState<SavingStatus>('idle');
  const [trouble, setTrouble] = useState<string>();
  const form = useRef<HTMLDivElement>(null);
  /** Another form may be open by now, even for the same node. */
  const isOpen = () => form.current !== null;

  async function save(name: string, asset: AssetForm) {
    setStatus('saving');
    setTrouble(undefined);
    try {
      await saveAsset(node, asset);
      setStatus('success');
      if (!isOpen()) return `“${name}” is among your assets now.`;
      setTimeout(() => isOpen() && closeCreateAsset(), CLOSES_AFTER_MS);
    } catch (error) {
      console.error('Create asset failed:', error);
      // A form that has closed meanwhile can't show it.
      if (!isOpen()) throw new Error(`“${name}” could not be made. ${messageOf(error)}`);
      setTrouble(messageOf(error));
      setStatus('error');
      setTimeout(() => setStatus('idle'), FAILED_FOR_MS);
    }
  }

  return {
    form,
    status,
    trouble,
    save: (name: string, asset: AssetForm) => showOutcome(save(name, asset)),
  };
}
