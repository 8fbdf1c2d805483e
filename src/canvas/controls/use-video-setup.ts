import { useRef } from 'react';
import type { VideoSetup } from '../../../shared/models/video-mode.ts';
import { getNodeFeed } from '../../document/inputs/node-feed.ts';
import { getVideoSetup } from '../../document/inputs/video-setup.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodes } from '../../document/store.ts';

const NONE: VideoSetup = { mode: 'text-to-video', inputs: [] };

/**
 * The inputs and mode of the node's next clip. Beside inputs that are there, those that it still waits for
 * count as well. The object stays the same while its content does.
 */
export function useVideoSetup(id: string) {
  const last = useRef(NONE);
  return useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    const now = node ? getVideoSetup(node, index) : NONE;
    const next = node && now.inputs.length > 0 ? getNodeFeed(node, index, now) : now;
    if (!isSame(last.current, next)) last.current = next;
    return last.current;
  });
}

const isSame = (a: VideoSetup, b: VideoSetup) =>
  a.mode === b.mode &&
  a.inputs.length === b.inputs.length &&
  a.inputs.every(({ id, sourceId }, i) => {
    const other = b.inputs[i];
    return id === other?.id && sourceId === other.sourceId;
  });
