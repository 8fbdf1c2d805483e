import { getShownSlot, shownPicture } from '../../document/results/shown-picture.ts';
import { useNodeValues } from '../../document/use-scene-values.ts';

/** What the card is leafed to; other cards and their children ask for the picture. */
export const useShownSlot = (id: string) => useNodeValues(id, getShownSlot);
export const useShownPicture = (id: string) => useNodeValues(id, shownPicture);
