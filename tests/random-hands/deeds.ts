import type { Deeds } from './aim.ts';
import { drawingDeeds } from './drawing-deeds.ts';
import { groupDeeds } from './group-deeds.ts';
import { keyDeeds } from './key-deeds.ts';
import { mediaDeeds } from './media-deeds.ts';
import { panelDeeds } from './panel-deeds.ts';
import { plainDeeds } from './plain-deeds.ts';
import { undoingOf } from './undo-deeds.ts';

const plain: Deeds = {
  ...plainDeeds,
  ...keyDeeds,
  ...groupDeeds,
  ...drawingDeeds,
  ...mediaDeeds,
  ...panelDeeds,
};

/** What people do on a canvas, each with what they expect of it. Undefined if there is no occasion now. */
export const deeds: Deeds = { ...plain, ...undoingOf(plain) };
