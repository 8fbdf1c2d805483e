import { useRef } from 'react';
import { indexNodes } from './model/node-index.ts';
import { getVideoSetup, type VideoSetup } from './model/video-setup.ts';
import { useScene } from './store.ts';

const NONE: VideoSetup = { mode: 'text-to-video', inputs: [] };

/** How a clip will be made; the same object for as long as that stays the same. */
export function useVideoSetup(id: string) {
  const last = useRef(NONE);
  return useScene(({ nodes }) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    const next = node ? getVideoSetup(node, index) : NONE;
    if (!isSame(last.current, next)) last.current = next;
    return last.current;
  });
}

const isSame = (a: VideoSetup, b: VideoSetup) =>
  a.mode === b.mode &&
  a.inputs.length === b.inputs.length &&
  a.inputs.every((input, i) => input.id === b.inputs[i]?.id);
