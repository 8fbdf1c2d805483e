/*
 * Draws the crop panel, which shows either the aspect ratio menu or two rows: one for turning,
 * straightening and mirroring, one for the list of crops. The buttons pass the editor to the
 * functions of crop-edits, and the panel then follows the edit store. Its own state is only the
 * crop for which the menu is open. Since menu and list replace each other, closing the menu has to
 * bring the list back before a chip can take the focus.
 */
import {
  FlipHorizontal2,
  FlipVertical2,
  RotateCcwSquare,
  RotateCwSquare,
  Scan,
  Trash2,
} from 'lucide-react';
import { type CSSProperties, type RefObject, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useShallow } from 'zustand/react/shallow';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { useEdit, useEditor, useEscape } from '../editor-context.tsx';
import { findCrop } from '../model/snapshot.ts';
import { PanelIconButton, ToolPanel } from '../ToolPanel.tsx';
import { AspectRatioMenu } from './AspectRatioMenu.tsx';
import { AspectIcon, aspectText } from './aspects.tsx';
import styles from './crop-controls.module.css';
import {
  addCrop,
  CROP_COLORS,
  changeCropAspect,
  deleteCrop,
  MAX_CROPS,
  rotateQuarterTurn,
  selectCrop,
  toggleFlip,
} from './crop-edits.ts';
import { StraightenSlider } from './StraightenSlider.tsx';

const ICON = 20;

/** The controls for crops, for turning, straightening and mirroring. */
export function CropControls() {
  const editor = useEditor();
  // Both values come from the active crop, so the menu shows and changes the aspect of that crop.
  const { id, aspect } = useEdit(({ snapshot, activeCropId }) => findCrop(snapshot, activeCropId));
  /** The id of the crop whose aspect ratio menu is open. */
  const [openFor, setOpenFor] = useState<string>();
  // Holding an id instead of a flag ties the menu to one crop. As soon as another crop is active
  // the comparison fails, so the menu is never shown for the wrong one.
  const isMenuOpen = openFor === id;
  // Undo has removed the crop, so its menu closes.
  if (openFor && !isMenuOpen) setOpenFor(undefined);
  // Created here and not in CropList, which is unmounted while the menu is open. The ref is empty
  // during that time.
  const selectedChip = useRef<HTMLButtonElement>(null);
  const closeMenu = () => {
    // React has to put the list back into the page at once. With an ordinary state update the chip
    // would not exist yet on the next line, and the focus would be lost together with the menu.
    flushSync(() => setOpenFor(undefined));
    selectedChip.current?.focus({ preventScroll: true });
  };
  // The menu hears Escape only while the focus is inside it. This gets the same function, so both
  // ways give the focus back to the chip.
  useEscape(isMenuOpen, closeMenu);
  return (
    <ToolPanel label="Crop controls" testId="image-edit-crop-controls" isWide={isMenuOpen}>
      {isMenuOpen ? (
        <AspectRatioMenu
          aspect={aspect}
          onChange={(chosen) => changeCropAspect(editor, chosen)}
          onClose={closeMenu}
        />
      ) : (
        <>
          <div className={styles.row} data-testid="image-edit-crop-top-row">
            <PanelIconButton
              label="Rotate left"
              testId="image-edit-rotate-left"
              onClick={() => rotateQuarterTurn(editor, -1)}
            >
              <RotateCcwSquare size={ICON} aria-hidden />
            </PanelIconButton>
            <PanelIconButton
              label="Rotate right"
              testId="image-edit-rotate-right"
              onClick={() => rotateQuarterTurn(editor, 1)}
            >
              <RotateCwSquare size={ICON} aria-hidden />
            </PanelIconButton>
            <StraightenSlider />
            <PanelIconButton
              label="Flip horizontal"
              tip="Flip H"
              testId="image-edit-flip-horizontal"
              onClick={() => toggleFlip(editor, 'flipHorizontal')}
            >
              <FlipVertical2 size={ICON} aria-hidden />
            </PanelIconButton>
            <PanelIconButton
              label="Flip vertical"
              tip="Flip V"
              testId="image-edit-flip-vertical"
              onClick={() => toggleFlip(editor, 'flipVertical')}
            >
              <FlipHorizontal2 size={ICON} aria-hidden />
            </PanelIconButton>
          </div>
          <CropList selectedChip={selectedChip} onChooseAspect={() => setOpenFor(id)} />
        </>
      )}
    </ToolPanel>
  );
}

interface CropListProps {
  selectedChip: RefObject<HTMLButtonElement | null>;
  /**
   * Called by a click on the chip that is already selected.
   */
  onChooseAspect(): void;
}

function CropList({ selectedChip, onChooseAspect }: CropListProps) {
  const editor = useEditor();
  // The selector builds a new object each time. The shallow comparison looks at its two values
  // instead, so unrelated changes of the store do not render the list again.
  const { crops, activeCropId } = useEdit(
    useShallow(({ snapshot: { crops }, activeCropId }) => ({ crops, activeCropId })),
  );
  // The list counts as crowded from the fifth crop on; `|| undefined` leaves the attribute out
  // instead of writing "false". Deleting is disabled for the last crop, because other code, such
  // as aiToolInputCrop, takes a first crop for granted. Adding is disabled once MAX_CROPS is
  // reached.
  return (
    <fieldset
      className={`${styles.row} ${styles.list}`}
      aria-label="Crop regions"
      data-crowded={crops.length > 4 || undefined}
      data-testid="image-edit-crop-list"
    >
      <PanelIconButton
        label="Delete crop"
        tip="Delete"
        testId="image-edit-delete-crop"
        disabled={crops.length === 1}
        onClick={() => deleteCrop(editor)}
      >
        <Trash2 size={ICON} aria-hidden />
      </PanelIconButton>
      {crops.map(({ id, aspect }, index) => {
        // Decides what a click does: the first one on a chip selects its crop, the next one opens
        // the aspect ratios.
        const isSelected = id === activeCropId;
        // Name and colour go by the place in the list, not by the crop. A crop that moves from
        // index 1 to 0 turns from "Crop 2" into "Crop 1" and takes the first colour, while its key
        // stays the same.
        const label = `Crop ${index + 1}`;
        return (
          <Tooltip key={id} label={isSelected ? 'Aspect' : label}>
            <button
              ref={isSelected ? selectedChip : undefined}
              type="button"
              className={styles.chip}
              style={{ '--own': CROP_COLORS[index] } as CSSProperties}
              aria-label={isSelected ? `${label}, selected` : label}
              aria-description={aspectText(aspect)}
              aria-pressed={isSelected}
              data-crop-color={CROP_COLORS[index]}
              data-testid={`image-edit-crop-chip-${index}`}
              onClick={() => (isSelected ? onChooseAspect() : selectCrop(editor, id))}
            >
              <AspectIcon aspect={aspect} size={15} />
              <span aria-hidden>{aspectText(aspect)}</span>
            </button>
          </Tooltip>
        );
      })}
      <PanelIconButton
        label="Add crop"
        testId="image-edit-add-crop"
        disabled={crops.length >= MAX_CROPS}
        onClick={() => addCrop(editor)}
      >
        <Scan size={ICON} aria-hidden>
          <path d="M12 9v6M9 12h6" />
        </Scan>
      </PanelIconButton>
    </fieldset>
  );
}
