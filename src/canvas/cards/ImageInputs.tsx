import { GripVertical, Image as ImageIcon } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { swapInputs } from '../actions/swap-inputs.ts';
import { useGestures } from '../gestures/gesture-store.ts';
import { startReordering } from '../gestures/reorder-inputs.ts';
import {
  getConnectedInputs,
  getInputUrl,
  inputColumns,
  isImageInput,
} from '../model/connected-inputs.ts';
import { indexNodes } from '../model/node-index.ts';
import { isNodeSelected, useNodeField, useScene } from '../store.ts';
import { CanvasPreviewImage } from './CanvasPreviewImage.tsx';
import styles from './image-inputs.module.css';
import { NodeLoader } from './NodeLoader.tsx';
import { useNodeHeight, useNodeWidth } from './node-geometry.ts';

/** What a picture will be made from: the connected ones lie faintly behind. */
export function ImageInputs({ id }: { id: string }) {
  const status = useNodeField(id, 'status');
  const isSelected = useScene((state) => isNodeSelected(state, id));
  const inputIds = useScene(
    useShallow(({ nodes }) => {
      const index = indexNodes(nodes);
      const node = index.get(id);
      if (!node) return [];
      return getConnectedInputs(node, index)
        .filter(isImageInput)
        .map((input) => input.id);
    }),
  );
  const count = inputIds.length;
  const isWorking = status === 'loading' || status === 'queued';
  return (
    <div className={styles.inputs} data-selected={isSelected || undefined}>
      {count > 0 && <InputGrid id={id} inputIds={inputIds} />}
      {isWorking && <NodeLoader id={id} />}
      {!isWorking && status !== 'error' && (
        <div className={styles.hint} data-over-pictures={count > 0 || undefined}>
          <ImageIcon size={40} strokeWidth={1} />
          {isSelected && (
            <span>
              {count === 0 && 'Waiting for input...'}
              {count === 1 && '1 image input'}
              {count > 1 && `${count} image inputs`}
            </span>
          )}
        </div>
      )}
    </div>
  );
}

function InputGrid({ id, inputIds }: { id: string; inputIds: readonly string[] }) {
  const columns = inputColumns(inputIds.length);
  const rows = Math.ceil(inputIds.length / columns);
  const cell = { width: useNodeWidth(id) / columns, height: useNodeHeight(id) / rows };
  return (
    <div
      className={styles.grid}
      style={{ gridTemplate: `repeat(${rows}, 1fr) / repeat(${columns}, 1fr)` }}
    >
      {inputIds.map((inputId, i) => (
        <Input
          key={inputId}
          nodeId={id}
          inputId={inputId}
          inputIds={inputIds}
          label={inputIds.length > 1 ? `Image ${i + 1}` : 'Image'}
          row={i < columns ? 'first' : 'second'}
          cell={cell}
        />
      ))}
    </div>
  );
}

interface InputProps {
  nodeId: string;
  inputId: string;
  inputIds: readonly string[];
  label: string;
  row: 'first' | 'second';
  cell: { width: number; height: number };
}

function Input({ nodeId, inputId, inputIds, label, row, cell }: InputProps) {
  const url = useScene(({ nodes }) => {
    const input = indexNodes(nodes).get(inputId);
    return input && getInputUrl(input);
  });
  const drag = useGestures(({ inputDrag }) => {
    if (inputDrag?.nodeId !== nodeId) return undefined;
    if (inputDrag.inputId === inputId) return 'source';
    return inputDrag.targetId === inputId ? 'target' : undefined;
  });

  const moveByKey = (event: KeyboardEvent<HTMLButtonElement>) => {
    const step = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    event.stopPropagation();
    const neighbour = inputIds[inputIds.indexOf(inputId) + step];
    if (!neighbour) return;
    const handle = event.currentTarget;
    swapInputs(nodeId, inputId, neighbour);
    // The handle moves within the page, which takes the focus from it.
    requestAnimationFrame(() => handle.focus());
  };
  return (
    <div className={styles.input} data-input-id={inputId} data-row={row} data-drag={drag}>
      {url && (
        <CanvasPreviewImage originalSrc={url} cssWidth={cell.width} cssHeight={cell.height} />
      )}
      <button
        type="button"
        data-input-id={inputId}
        aria-label={`${label}. Drag or use arrow keys to reorder.`}
        onPointerDown={(event) => {
          event.stopPropagation();
          startReordering(event.nativeEvent, nodeId, inputId, inputIds);
        }}
        onKeyDown={moveByKey}
      >
        {inputIds.length > 1 && <GripVertical size={11} />}
        {label}
      </button>
    </div>
  );
}
