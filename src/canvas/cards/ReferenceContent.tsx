/*
 * Shows a library reference as a card: its picture above a footer with title, id and type. While
 * the node is at work, a loader joins the picture, and the edit button and the carousel go away.
 * They also go away while the reference is being edited. The button opens the editor only on a
 * click that didn't end a drag, and only if its card is the sole one selected.
 */
import { useState } from 'react';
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
  // An empty title falls back to the type, which then appears twice in the footer and also serves
  // as the picture's alt text.
  const title = useNodeField(id, 'title') || type;
  const referenceId = useNodeField(id, 'referenceId');
  const styleId = useNodeField(id, 'styleId');
  // Without a slot or its url, the card says "No image"; the carousel needs at least two results.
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
          <strong>{title}</strong>
          <code>{referenceId || styleId || '------'}</code>
          <small>{type}</small>
        </footer>
      </div>
    </CardBody>
  );
}

/** Opens the editor of a selected card, on which it appears. People also grab the card here. */
function EditButton({ id }: { id: string }) {
  const [isHovered, setHovered] = useState(false);
  const open = () => {
    // The button is also a grip, and a drag that ends on it can still fire a click. Cards listed
    // here are skipped so that moving one doesn't open its editor.
    const wasDragged = useGestures.getState().suppressedChromeNodeIds.includes(id);
    // The selection is read at the moment of the click, so the button needn't render again when it
    // changes.
    if (!wasDragged && isOnlySelected(canvas.getState(), id)) beginReferenceEdit(id);
  };
  return (
    <button
      type="button"
      className={styles.edit}
      data-testid="reference-edit"
      data-grip
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      onClick={open}
    >
      <ScrambleText text="Edit" hovered={isHovered} />
    </button>
  );
}
