import type { ReactNode } from 'react';
import type { ShownInput } from '../../document/inputs/video-setup.ts';
import { useIsAtWork, useNodeField } from '../../document/store.ts';
import { useUploadShare } from '../activity/pending-media.ts';
import { useCardChrome } from './card-chrome.ts';
import { GenerationFailure } from './GenerationFailure.tsx';
import { InputGrid } from './InputGrid.tsx';
import styles from './image-inputs.module.css';
import { NodeLoader } from './NodeLoader.tsx';
import { useIsSelected } from './selected-cards.ts';

interface InputBodyProps {
  id: string;
  inputs: readonly ShownInput[];
  /** Something is connected, though it may only be heard. */
  hasInputs: boolean;
  /** The icon of what the node will make. */
  mark: ReactNode;
  /** Shown while the node is selected, or while a file is being uploaded into it. */
  children: ReactNode;
}

/** A card without a result: its connected inputs, faintly, behind the node's icon. */
export function InputBody({ id, inputs, hasInputs, mark, children }: InputBodyProps) {
  const status = useNodeField(id, 'status');
  const isSelected = useIsSelected(id);
  const isWorking = useIsAtWork(id);
  const isFilling = useUploadShare(id) !== undefined;
  const hasFailed = status === 'error';
  const isToldInPanel = useCardChrome(id) === 'panel';
  // In the queue, too: the next press of "Generate" uses them.
  const tellsQueued = status === 'queued' && isSelected && hasInputs;
  return (
    <div
      className={styles.inputs}
      data-selected={isSelected || undefined}
      // Dark in either theme, like the other covers over pictures.
      data-canvas-theme={inputs.length > 0 || tellsQueued ? 'dark' : undefined}
    >
      {inputs.length > 0 && <InputGrid id={id} inputs={inputs} />}
      {isWorking && <NodeLoader id={id} inputs={tellsQueued ? children : undefined} />}
      {hasFailed && <GenerationFailure id={id} isOverPicture={inputs.length > 0} />}
      {!isWorking && (!hasFailed || isToldInPanel) && (
        <div className={styles.hint} data-over-pictures={inputs.length > 0 || undefined}>
          {mark}
          {(isSelected || isFilling) && children}
        </div>
      )}
    </div>
  );
}
