import { type MouseEvent, useRef, useState } from 'react';
import { canvas, isOnlySelected, useIsAtWork, useNodeField } from '../../document/store.ts';
import { useShownSlot } from '../../document/use-shown-picture.ts';
import { ScrambleText } from '../../ui/scramble-text.tsx';
import { showResult } from '../actions/show-result.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { beginReferenceEdit, useIsEdited } from '../references/reference-edit.ts';
import { CardBody } from './CardBody.tsx';
import { Carousel } from './Carousel.tsx';
import { NodeLoader } from './NodeLoader.tsx';
import { NodePicture } from './NodePicture.tsx';
import styles from './reference-content.module.css';

/** The card of a character, place, thing or style from the library. */
export function ReferenceContent({ id }: { id: string }) {
  const type = useNodeField(id, 'type');
  const title = useNodeField(id, 'title') || type;
  const referenceId = useNodeField(id, 'referenceId');
  const styleId = useNodeField(id, 'styleId');
  const slot = useShownSlot(id);
  const isAtWork = useIsAtWork(id);
  const isEdited = useIsEdited(id);
  return (
    <CardBody id={id}>
      <div className={styles.reference}>
        <div className={styles.picture}>
          {slot?.url ? <NodePicture id={id} url={slot.url} alt={title} /> : 'No image'}
          {isAtWork && <NodeLoader id={id} />}
          {!isAtWork && !isEdited && <EditButton id={id} />}
          {!isAtWork && !isEdited && slot && slot.count > 1 && (
            <Carousel
              what="image"
              index={slot.index}
              count={slot.count}
              onShow={(next) => showResult(id, next)}
            />
          )}
        </div>
        <footer>
          <strong translate="no">{title}</strong>
          <code>{referenceId || styleId || '------'}</code>
          <small>{type}</small>
        </footer>
      </div>
    </CardBody>
  );
}

/** Opens the editor of a selected card. People also grab the card here, or click it to select it. */
function EditButton({ id }: { id: string }) {
  const [isHovered, setHovered] = useState(false);
  const wasSelected = useRef(false);
  const isSelected = () => isOnlySelected(canvas.getState(), id);
  const open = ({ detail }: MouseEvent) => {
    const wasDragged = useGestures.getState().suppressedChromeNodeIds.includes(id);
    const isByKey = detail === 0;
    if (!wasDragged && isSelected() && (wasSelected.current || isByKey)) beginReferenceEdit(id);
  };
  return (
    <button
      type="button"
      className={styles.edit}
      data-testid="reference-edit"
      data-grip
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      onPointerDown={() => {
        wasSelected.current = isSelected();
      }}
      onClick={open}
    >
      <ScrambleText text="Edit" hovered={isHovered} />
    </button>
  );
}
