import { getShownSlot, shownPicture } from './results/shown-picture.ts';
import { useNodeValues } from './use-scene-values.ts';

/**
 * The carousel place that the card shows. It may have failed or be empty, unlike the picture that other
 * nodes use.
 */
export const useShownSlot = (id: string) => useNodeValues(id, getShownSlot);
export const useShownPicture = (id: string) => useNodeValues(id, shownPicture);
