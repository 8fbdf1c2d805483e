import { type KeyboardEvent, useEffect, useState } from 'react';
import type { WorkflowNode } from '../../../../shared/workflow-node.ts';
import { getTrimSource } from '../../../document/inputs/trim-source.ts';
import { indexNodes } from '../../../document/node-index.ts';
import { canvas, useNodeField, useNodes } from '../../../document/store.ts';
import { measureLength } from '../../../generation/video-frames.ts';
import { trimNow } from '../../../queue/index.ts';
import { speak } from '../../../ui/spoken-news.tsx';
import { focusCard } from '../../focus/card-focus.ts';
import { useLeaving } from '../use-leaving.ts';
import { fitRange, resizeRange, type TrimRange } from './trim-range.ts';

export type Trimming = ReturnType<typeof useTrimming>;

const NOTHING = { duration: 0, range: { start: 0, end: 0 } };

const useSourceField = (id: string, field: 'resultUrl' | 'firstFrame' | 'lastFrame') =>
  useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    return node && getTrimSource(node, index)?.[field];
  });

/** The source of a trim node, and its range while a person edits it. */
export function useTrimming(id: string) {
  const sourceUrl = useSourceField(id, 'resultUrl');
  useWholeRange(id, sourceUrl);
  const [firstFrame, lastFrame] = [
    useSourceField(id, 'firstFrame'),
    useSourceField(id, 'lastFrame'),
  ];
  const [editedUrl, setEditedUrl] = useState<string>();
  const [{ duration, range }, setCut] = useState(NOTHING);
  /** Another source closes the editor. */
  const isEditing = sourceUrl !== undefined && editedUrl === sourceUrl;
  /** The text in the field for the length, from the first key until the field is left. */
  const [typedLength, typeLength] = useState<string>();
  const typedRange = typedLength === undefined ? range : resizeRange(range, typedLength, duration);
  const [trimStart, trimEnd] = [typedRange.start, typedRange.end].map(toMilliseconds);

  /** Whether the node has this range. The length of a recording is stored as it was measured. */
  const isStored = (node: WorkflowNode) => {
    const stored = fitRange(node.trimStart, node.trimEnd, duration);
    return toMilliseconds(stored.start) === trimStart && toMilliseconds(stored.end) === trimEnd;
  };

  /** Makes the cut. The editor stays open until that has worked. */
  async function finish() {
    const node = canvas.getNode(id);
    const isThere = node && isCutOf(node, sourceUrl) && isStored(node);
    if (duration > 0 && !isThere) {
      canvas.edit({ kind: 'patch', id, patch: { trimStart, trimEnd } });
      await trimNow(id);
      if (canvas.getNode(id)?.status !== 'success') return;
      speak('The cut is ready');
    }
    setEditedUrl(undefined);
  }

  // Whoever goes on elsewhere uses the range that they have just set.
  useLeaving(id, () => {
    const node = canvas.getNode(id);
    if (isEditing && duration > 0 && node && !isStored(node)) finish();
  });

  return {
    isConnected: useNodeField(id, 'parentIds')?.length !== 0,
    sourceUrl,
    sourceFrame: firstFrame ?? lastFrame,
    isEditing,
    duration,
    range,
    setRange: (next: TrimRange) => setCut({ duration, range: next }),
    typedLength,
    typeLength,
    takeTypedLength() {
      setCut({ duration, range: typedRange });
      typeLength(undefined);
    },

    begin() {
      canvas.select([id]);
      setCut(NOTHING);
      typeLength(undefined);
      setEditedUrl(sourceUrl);
    },

    /** Called once the recording has loaded and its length is known. */
    measure(length: number) {
      const { trimStart, trimEnd } = canvas.getNode(id) ?? {};
      const fitted = fitRange(trimStart, trimEnd, length);
      setCut({ duration: length, range: fitted });
      return fitted;
    },

    /** Escape closes the editor without changing the range. */
    leaveByKey(event: KeyboardEvent) {
      if (event.key !== 'Escape' || !editedUrl) return;
      event.preventDefault();
      event.stopPropagation();
      setEditedUrl(undefined);
      focusCard(id);
    },

    finish,
  };
}

const toMilliseconds = (seconds: number) => Math.round(seconds * 1000) / 1000;

const isCutOf = ({ status, resultUrl, generationInputs }: WorkflowNode, sourceUrl?: string) =>
  status === 'success' && Boolean(resultUrl) && generationInputs?.[0]?.sourceUrl === sourceUrl;

/** Stores the whole length as the range until a person sets one. */
function useWholeRange(id: string, sourceUrl: string | undefined) {
  const isMissing = useNodes((nodes) => {
    const node = indexNodes(nodes).get(id);
    // Queued and running nodes keep the settings that they were planned with.
    return node?.trimEnd === undefined && node?.status !== 'queued' && node?.status !== 'loading';
  });
  useEffect(() => {
    if (!sourceUrl || !isMissing) return;
    let isWanted = true;
    measureLength(sourceUrl).then((trimEnd) => {
      if (!isWanted || !trimEnd) return;
      const patch = (node: WorkflowNode) => ({ trimStart: node.trimStart ?? 0, trimEnd });
      canvas.changeWithoutUndo({ kind: 'patch', id, patch, where: { trimEnd: undefined } });
    });
    return () => {
      isWanted = false;
    };
  }, [id, sourceUrl, isMissing]);
}
