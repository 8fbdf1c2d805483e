import type { ReactNode } from 'react';
import type { ShownInput } from '../model/video-setup.ts';
import { isNodeSelected, useNodeField, useScene } from '../store.ts';
import { InputGrid } from './InputGrid.tsx';
import styles from './image-inputs.module.css';
import { NodeLoader } from './NodeLoader.tsx';

interface InputBodyProps {
  id: string;
  inputs: readonly ShownInput[];
  /** What will come of them. */
  mark: ReactNode;
  /** Shown while the node is selected. */
  children: ReactNode;
}

/** What a node will be made from: the connected ones lie faintly behind. */
export function InputBody({ id, inputs, mark, children }: InputBodyProps) {
  const status = useNodeField(id, 'status');
  const isSelected = useScene((state) => isNodeSelected(state, id));
  const isWorking = status === 'loading' || status === 'queued';
  return (
    <div className={styles.inputs} data-selected={isSelected || undefined}>
      {inputs.length > 0 && <InputGrid id={id} inputs={inputs} />}
      {isWorking && <NodeLoader id={id} />}
      {!isWorking && status !== 'error' && (
        <div className={styles.hint} data-over-pictures={inputs.length > 0 || undefined}>
          {mark}
          {isSelected && children}
        </div>
      )}
    </div>
  );
}
