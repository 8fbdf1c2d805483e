import { messageOf } from '../../../shared/failure.ts';
import {
  formatOfExtension,
  MAX_ASSET_UPLOAD_BYTES,
  type MediaKind,
} from '../../../shared/media-types.ts';
import { getUploadedAssetDisplayName } from '../../../shared/uploaded-asset-name.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { uploadMedia } from '../../backend/media.ts';
import type { CanvasChange } from '../../document/document.ts';
import { createBlankNode } from '../../document/node-factory.ts';
import { moveClear } from '../../document/places/free-place.ts';
import { canvas } from '../../document/store.ts';
import { createUploadedNode } from '../../generation/uploaded-nodes.ts';
import { showAlert } from '../../ui/alerts.tsx';
import { keepInSight } from '../view/focus.ts';
import { changeComing, changeHome, expectMedia, stopExpecting } from './coming-media.ts';

/** One medium that somebody brings: a file, or what an address leads to. */
export interface Brought {
  name: string;
  kind: MediaKind;
  load(onProgress: (share: number) => void): Promise<WorkflowNode>;
}

const FOLDERS = { image: 'images', video: 'videos', audio: 'audios' } as const;

/** By its type or, where the system knows none for it, by its name. */
export function kindOfFile({ name, type }: File): MediaKind | undefined {
  const [, kind] = /^(image|video|audio)\//.exec(type) ?? [];
  return (kind as MediaKind) ?? formatOfExtension(name.split('.').at(-1) ?? '')?.kind;
}

const broughtFile = (file: File, kind: MediaKind): Brought => {
  const name = getUploadedAssetDisplayName(file.name);
  return {
    name,
    kind,
    async load(onProgress) {
      const { url } = await uploadMedia(file, { type: FOLDERS[kind], prompt: name, onProgress });
      const place = { x: 0, y: 0 };
      return createUploadedNode(kind, { resultUrl: url, name, mimeType: file.type, ...place });
    },
  };
};

/** Says where nodes of these sizes stand. */
export type Arrangement = (nodes: readonly WorkflowNode[]) => WorkflowNode[];

export interface Placing {
  arrange: Arrangement;
  /** What brings them onto a canvas. */
  add?(added: readonly WorkflowNode[], nodes: readonly WorkflowNode[]): readonly CanvasChange[];
  isSelected?: boolean;
}

/** Puts files of this computer onto the canvas, and tells all troubles at once. */
export async function bringFiles(
  files: readonly File[],
  placing: Placing,
  earlierTroubles: readonly string[] = [],
) {
  const troubles = [...earlierTroubles];
  const tooLarge = files.filter(({ size }) => size > MAX_ASSET_UPLOAD_BYTES);
  if (tooLarge.length > 0) {
    troubles.push(`${tooLarge.length} file(s) are too large. Maximum size is 100MB per file.`);
  }
  const brought = files.flatMap((file) => {
    if (tooLarge.includes(file)) return [];
    const kind = kindOfFile(file);
    if (!kind) troubles.push(`${file.name} is no picture, clip or sound.`);
    return kind ? broughtFile(file, kind) : [];
  });
  const failures = await bringMedia(brought, placing);
  const [first] = failures;
  if (first) {
    const names = failures.map(({ name }) => name).join(', ');
    troubles.push(`Failed to upload ${failures.length} file(s): ${names}. ${first.reason}`);
  }
  if (troubles.length > 0) showAlert(troubles.join(' '));
}

/** How long those that are there wait for others, so that they come in one step. */
const TOGETHER_MS = 700;

/** All at once: one that takes long keeps nobody waiting but itself. */
export async function bringMedia(
  brought: readonly Brought[],
  { arrange, add = (nodes) => [{ kind: 'add', nodes }], isSelected }: Placing,
) {
  const types = { image: 'Image', video: 'Video', audio: 'Audio' } as const;
  /** What stands for each: an empty one as long as it isn't there. */
  const nodes = brought.map(({ kind }) => createBlankNode(types[kind], 0, 0));
  const ids = nodes.map(({ id }) => id);
  const awaited = arrange(nodes);
  expectMedia(
    awaited.map(({ id, x, y }, index) => {
      const { name, kind } = brought[index]!;
      return { id, name, kind, place: { x, y } };
    }),
  );
  const show = keepInSight();
  if (awaited.length > 0) show(awaited);
  // What was selected is left, as by any press on the canvas.
  if (isSelected && brought.length > 0) canvas.select([]);
  let selection = canvas.getState().selectedNodeIds;

  const ready = new Set<number>();
  const failed = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isFirst = true;
  const settle = async () => {
    clearTimeout(timer);
    const arrived = [...ready].sort((a, b) => a - b);
    const arrivedIds = arrived.map((index) => ids[index]!);
    if (arrived.length === 0) return;
    ready.clear();
    // The others make room for what came, and close up where nothing will come.
    const arranged = arrange(nodes.filter(({ id }) => !failed.has(id)));
    for (const { id, x, y } of arranged) changeComing(id, { place: { x, y } });
    const isExact = isFirst;
    isFirst = false;
    const comers = new Set(arrived.map((index) => nodes[index]!.id));
    const added = arranged.filter(({ id }) => comers.has(id));
    await changeHome(arrivedIds[0]!, ({ nodes: others }) => {
      const missing = added.filter(({ id }) => others.every((other) => other.id !== id));
      if (missing.length === 0) return [];
      return add(isExact ? missing : missing.map((node) => moveClear(node, others)), others);
    });
    stopExpecting(arrivedIds);
    const there = arranged.flatMap(({ id }) => canvas.getNode(id) ?? []);
    if (there.length > 0) show(arranged.map((node) => canvas.getNode(node.id) ?? node));
    // Whoever has selected something else meanwhile is at work on it.
    if (!isSelected || canvas.getState().selectedNodeIds !== selection) return;
    selection = there.map(({ id }) => id);
    canvas.select(selection);
  };

  const failures: { name: string; reason: string }[] = [];
  const loading = brought.map(async ({ name, load }, index) => {
    const id = ids[index]!;
    try {
      nodes[index] = await load((share) => changeComing(id, { share }));
      ready.add(index);
      clearTimeout(timer);
      timer = setTimeout(settle, TOGETHER_MS);
    } catch (error) {
      console.error(`Upload failed for ${name}:`, error);
      failures.push({ name, reason: messageOf(error) });
      failed.add(id);
      stopExpecting([id]);
    }
  });
  await Promise.all(loading);
  await settle();
  return failures;
}
