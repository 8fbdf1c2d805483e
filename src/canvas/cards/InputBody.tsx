import type { ReactNode } from 'react';
import type { ShownInput } from '../../document/inputs/video-setup.ts';
import { useIsAtWork, useNodeField } from '../../document/store.ts';
import { useShareOf } from '../uploads/coming-media.ts';
import { GenerationFailure } from './GenerationFailure.tsx';
import { InputGrid } from './InputGrid.tsx';
import styles from './image-inputs.module.css';
import { NodeLoader } from './NodeLoader.tsx';
import { useIsSelected } from './selected-cards.ts';

interface InputBodyProps {
  id: string;
  inputs: readonly ShownInput[];
  /** What will come of them. */
  mark: ReactNode;
  /** Shown while the node is selected, or a file is on its way into it. */
  children: ReactNode;
}

/** What a node will be made from: the connected ones lie faintly behind. */
export function InputBody({ id, inputs, mark, children }: InputBodyProps) {
  const status = useNodeField(id, 'status');
  const isSelected = useIsSelected(id);
  const isWorking = useIsAtWork(id);
  const isFilling = useShareOf(id) !== undefined;
  return (
    <div className={styles.inputs} data-selected={isSelected || undefined}>
      {inputs.length > 0 && <InputGrid id={id} inputs={inputs} />}
      {isWorking && <NodeLoader id={id} />}
      {status === 'error' && <GenerationFailure id={id} isOverPicture={inputs.length > 0} />}
      {!isWorking && status !== 'error' && (
        <div className={styles.hint} data-over-pictures={inputs.length > 0 || undefined}>
          {mark}
          {(isSelected || isFilling) && children}
        </div>
      )}
    </div>
  );
}
