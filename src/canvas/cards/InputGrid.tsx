import { GripVertical } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import { isVideoNode } from '../../../shared/workflow-node.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { swapInputs } from '../actions/swap-inputs.ts';
import { useGestures } from '../gestures/gesture-store.ts';
import { startReordering } from '../gestures/reorder-inputs.ts';
import { getInputUrl, inputColumns } from '../model/connected-inputs.ts';
import { indexNodes } from '../model/node-index.ts';
import type { ShownInput } from '../model/video-setup.ts';
import { isNodeSelected, useNodeField, useScene } from '../store.ts';
import { CanvasPreviewImage } from './CanvasPreviewImage.tsx';
import styles from './image-inputs.module.css';
import { useMediaSlot } from './media-slots.ts';
import { useNodeHeight, useNodeWidth } from './node-geometry.ts';

interface InputGridProps {
  id: string;
  inputs: readonly ShownInput[];
}

/** The inputs of a node, faintly behind its card, each with what it is. Several can change places. */
export function InputGrid({ id, inputs }: InputGridProps) {
  const columns = inputColumns(inputs.length);
  const rows = Math.ceil(inputs.length / columns);
  const cell = { width: useNodeWidth(id) / columns, height: useNodeHeight(id) / rows };
  const inputIds = inputs.map((input) => input.id);
  return (
    <div
      className={styles.grid}
      style={{ gridTemplate: `repeat(${rows}, 1fr) / repeat(${columns}, 1fr)` }}
    >
      {inputs.map((input, i) => (
        <Input
          key={input.id}
          nodeId={id}
          input={input}
          inputIds={inputIds}
          row={i < columns ? 'first' : 'second'}
          cell={cell}
        />
      ))}
    </div>
  );
}

interface Cell {
  width: number;
  height: number;
}

interface InputProps {
  nodeId: string;
  input: ShownInput;
  inputIds: readonly string[];
  row: 'first' | 'second';
  cell: Cell;
}

function Input({ nodeId, input: { id: inputId, label }, inputIds, row, cell }: InputProps) {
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
      <InputMedia nodeId={nodeId} inputId={inputId} cell={cell} />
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

/** Clips move only while somebody looks at the node that they feed. */
function InputMedia({
  nodeId,
  inputId,
  cell,
}: Pick<InputProps, 'nodeId' | 'cell'> & { inputId: string }) {
  const isClip = useScene(({ nodes }) => {
    const input = indexNodes(nodes).get(inputId);
    return input !== undefined && isVideoNode(input);
  });
  const lastFrame = useNodeField(inputId, 'lastFrame');
  const url = useScene(({ nodes }) => {
    const input = indexNodes(nodes).get(inputId);
    return input && getInputUrl(input);
  });
  const isSelected = useScene((state) => isNodeSelected(state, nodeId));
  const { isOpen } = useMediaSlot(`${inputId} in ${nodeId}`, isClip && isSelected);
  const still = isClip ? lastFrame : url;
  return (
    <div className={styles.media}>
      {still && (
        <CanvasPreviewImage originalSrc={still} cssWidth={cell.width} cssHeight={cell.height} />
      )}
      {isClip && isOpen && url && isSelected && (
        <video src={resolveMediaUrl(url)} autoPlay muted loop playsInline />
      )}
    </div>
  );
}
