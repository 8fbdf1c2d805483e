/*
 * Opens the media of the given nodes together in one viewer. Availability and the run share one
 * lookup, which leaves out unknown nodes and nodes without urls.
 */
import { getViewableMedia } from '../../document/results/node-media.ts';
import { canvas } from '../../document/store.ts';
import { openMedia } from '../../ui/open-view.ts';
import type { CanvasAction } from './action.ts';

const mediaOf = (nodeIds: readonly string[]) =>
  nodeIds.flatMap((id) => {
    const node = canvas.getNode(id);
    const media = node && getViewableMedia(node);
    return media?.urls.length ? media : [];
  });

export const viewMedia: CanvasAction = {
  id: 'view-media',
  label: 'View Full Size',
  isAvailable: ({ nodeIds }) => mediaOf(nodeIds).length > 0,
  run({ nodeIds }) {
    const media = mediaOf(nodeIds);
    const [first] = media;
    if (!first) return;
    // The first node's urls lead the joined list, so its index needs no offset: with 3 and 2 urls
    // and index 2, the third of five opens.
    openMedia({ mediaUrls: media.flatMap(({ urls }) => urls), initialIndex: first.index, nodeIds });
  },
};
