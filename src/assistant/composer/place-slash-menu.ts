type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'width'>;

interface SlashMenuPlace {
  slash: Box;
  editor: Box;
  container: Box;
  menuWidth: number;
  maxHeight: number;
}

const GAP = 4;
const MARGIN = 8;
const LEAST_HEIGHT = 36;
/** From this share of the field's width on, the menu opens to the left. */
const TURN = 0.62;

/** Places the menu beside the slash, above its line and inside the panel. */
export function placeSlashMenu({ slash, editor, container, menuWidth, maxHeight }: SlashMenuPlace) {
  const openLeft = (slash.left - editor.left) / Math.max(1, editor.width) >= TURN;
  const wanted = openLeft ? slash.left - menuWidth - GAP : slash.right + GAP;
  const left = Math.min(
    Math.max(wanted, container.left + MARGIN),
    container.right - menuWidth - MARGIN,
  );
  const bottom = slash.top - 2;
  const room = Math.max(0, bottom - container.top - MARGIN);
  return {
    bottom,
    left,
    openLeft,
    maxHeight: room === 0 ? maxHeight : Math.max(LEAST_HEIGHT, Math.min(maxHeight, room)),
  };
}
