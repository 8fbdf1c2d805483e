/*
 * Lays out a node's connected inputs as a grid of labelled media and lets several of them trade
 * places. The grid works out columns, rows and cell size once and hands them to each input along
 * with the full list of ids. Pointer drags go to startReordering and come back as marks through
 * the gesture store, while arrow keys swap two neighbours directly. Stills are always eligible to
 * show, but a clip also needs the node to be selected and its media slot to be open.
 */
import { GripVertical } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import { isVideoNode } from '../../../shared/workflow-node.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { inputColumns } from '../../document/inputs/connected-inputs.ts';
import type { ShownInput } from '../../document/inputs/video-setup.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodes } from '../../document/store.ts';
import { useShownPicture } from '../../document/use-shown-picture.ts';
import { wantsLessMotion } from '../../ui/less-motion.ts';
import { swapInputs } from '../actions/swap-inputs.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { CanvasPreviewImage } from './CanvasPreviewImage.tsx';
import { useIsDeleted } from './deleted-media.ts';
import styles from './image-inputs.module.css';
import { useMediaSlot } from './media-slots.ts';
import { useNodeHeight, useNodeWidth } from './node-geometry.ts';
import { startReordering } from './reorder-inputs.ts';
import { useIsSelected } from './selected-cards.ts';

interface InputGridProps {
  id: string;
  inputs: readonly ShownInput[];
}

/** The connected inputs of a node, each with its kind. Several can be put into another order. */
export function InputGrid({ id, inputs }: InputGridProps) {
  const columns = inputColumns(inputs.length);
  // Rounding up keeps a last row that is only partly filled: 3 inputs in 2 columns give 1.5, so 2
  // rows. InputBody mounts the grid only when there is at least one input.
  const rows = Math.ceil(inputs.length / columns);
  // The share of the card that one input gets, used as the display size of its still. A card 300
  // wide with 2 columns gives cells 150 wide.
  const cell = { width: useNodeWidth(id) / columns, height: useNodeHeight(id) / rows };
  // The order of this list is the order on screen, and the arrow keys step through it.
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

/**
 * Two node ids meet here: nodeId is the node that receives the inputs, while input describes one
 * of the things connected to it.
 */
interface InputProps {
  nodeId: string;
  input: ShownInput;
  inputIds: readonly string[];
  row: 'first' | 'second';
  cell: Cell;
}

function Input({ nodeId, input, inputIds, row, cell }: InputProps) {
  // The input's own id serves for ordering and dragging; sourceId serves for looking up the title,
  // the picture and the clip. They are the same unless the input names another source.
  const { id: inputId, sourceId = inputId, label } = input;
  const name = useNodes((nodes) => {
    const source = indexNodes(nodes).get(sourceId);
    return source?.title || source?.type;
  });
  // A drag within another node's grid leaves this one unmarked. The source is tested before the
  // target, so an input that is dragged over itself still counts as the source.
  const drag = useGestures(({ inputDrag }) => {
    if (inputDrag?.nodeId !== nodeId) return undefined;
    if (inputDrag.inputId === inputId) return 'source';
    return inputDrag.targetId === inputId ? 'target' : undefined;
  });

  const moveByKey = (event: KeyboardEvent<HTMLButtonElement>) => {
    // Left and up both mean one place earlier, right and down one place later, whatever the number
    // of columns. Other keys give undefined and pass on untouched.
    const step = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[event.key];
    if (!step) return;
    // The arrow key is consumed before the neighbour is looked up, so at either end of the list it
    // does nothing here and doesn't reach handlers further up either.
    event.preventDefault();
    event.stopPropagation();
    // There is no wrapping. In a list a, b, c, pressing right on b reads index 2 and swaps with c;
    // pressing left on a reads index -1, which is undefined, so nothing moves.
    const neighbour = inputIds[inputIds.indexOf(inputId) + step];
    if (!neighbour) return;
    swapInputs(nodeId, inputId, neighbour);
  };
  return (
    <div
      className={styles.input}
      title={useWhichOne(sourceId)}
      data-input-id={inputId}
      data-row={row}
      data-drag={drag}
    >
      <InputMedia nodeId={nodeId} inputId={sourceId} cell={cell} />
      {inputIds.length > 1 ? (
        <button
          type="button"
          className={styles.name}
          data-input-id={inputId}
          aria-label={`${label}. Drag or use arrow keys to reorder.`}
          aria-description={name}
          onPointerDown={(event) => {
            // Keeps the press from bubbling to the elements around the grid, so that it starts a
            // reorder and not whatever they do on a press.
            event.stopPropagation();
            startReordering(event.nativeEvent, nodeId, inputId, inputIds);
          }}
          onKeyDown={moveByKey}
        >
          <GripVertical size={11} />
          {label}
        </button>
      ) : (
        <span className={styles.name}>{label}</span>
      )}
    </div>
  );
}

/** Which result of an input is used, when it has several, such as "Image 2 of 3". */
function useWhichOne(inputId: string) {
  const picture = useShownPicture(inputId);
  // With a single result there is nothing to tell apart, so the tooltip is left out. Otherwise the
  // zero-based index is raised by one: index 1 of 3 reads "2 of 3".
  if (!picture || picture.count < 2) return undefined;
  const kind = picture.sourceKind === 'video-last-frame' ? 'Video' : 'Image';
  return `${kind} ${picture.index + 1} of ${picture.count}`;
}

/** An input's picture. A clip plays while the node that it feeds is selected. */
function InputMedia({
  nodeId,
  inputId,
  cell,
}: Pick<InputProps, 'nodeId' | 'cell'> & { inputId: string }) {
  // Stays undefined for an input that isn't a video node, which keeps both the slot request and
  // the video element below from happening.
  const clipUrl = useNodes((nodes) => {
    const input = indexNodes(nodes).get(inputId);
    return input && isVideoNode(input) ? input.resultUrl : undefined;
  });
  const still = useShownPicture(inputId)?.url;
  const isDeleted = useIsDeleted(still);
  const isSelected = useIsSelected(nodeId);
  // The key joins input and node, so one clip that feeds two nodes has a separate slot in each
  // grid. The selection is checked again where the video is rendered, so the clip goes away on
  // deselection even if the slot is still open.
  const { isOpen } = useMediaSlot(`${inputId} in ${nodeId}`, clipUrl !== undefined && isSelected);
  return (
    <div className={styles.media}>
      {still && !isDeleted && (
        <CanvasPreviewImage originalSrc={still} cssWidth={cell.width} cssHeight={cell.height} />
      )}
      {clipUrl && isOpen && isSelected && (
        <video
          src={resolveMediaUrl(clipUrl)}
          autoPlay={!wantsLessMotion()}
          muted
          loop
          playsInline
        />
      )}
    </div>
  );
}
