import { messageOf } from '../../../shared/failure.ts';
import { DOCUMENT_EXTENSIONS } from '../../../shared/library-documents.ts';
import { kindOfFile, MAX_ASSET_UPLOAD_BYTES, type MediaKind } from '../../../shared/media-types.ts';
import { pause } from '../../../shared/pause.ts';
import { getUploadedAssetDisplayName } from '../../../shared/uploaded-asset-name.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { uploadMedia } from '../../backend/media.ts';
import type { CanvasChange } from '../../document/document.ts';
import { createBlankNode } from '../../document/node-factory.ts';
import { getNodeHeight, getNodeWidth } from '../../document/places/node-size.ts';
import { keepPlaces } from '../../document/places/place-nodes.ts';
import { canvas } from '../../document/store.ts';
import { createUploadedNode } from '../../generation/uploaded-nodes.ts';
import {
  addPendingMedia,
  changePendingMedium,
  changeProjectOfMedium,
  removePendingMedia,
} from '../activity/pending-media.ts';
import { keepInSight } from '../view/focus.ts';
import type { Arrangement } from './arrangements.ts';
import { measureFile } from './measure-file.ts';
import { preparePicture } from './prepare-picture.ts';

/** A medium that is being added: a file, or the picture at an address. */
interface MediaSource {
  name: string;
  kind: MediaKind;
  /** Its aspect ratio, if that can be known before the medium is loaded. */
  measure?(): Promise<string | undefined>;
  load(onProgress: (share: number) => void): Promise<WorkflowNode>;
}

const FOLDERS = { image: 'images', video: 'videos', audio: 'audios' } as const;

const isDocument = ({ name }: File) =>
  DOCUMENT_EXTENSIONS.some((extension) => name.toLowerCase().endsWith(extension));

const fileSource = (file: File, kind: MediaKind): MediaSource => {
  const name = getUploadedAssetDisplayName(file.name);
  const measuring = measureFile(file, kind);
  return {
    name,
    kind,
    measure: () => measuring,
    async load(onProgress) {
      const { url } = await uploadMedia(file, { type: FOLDERS[kind], prompt: name, onProgress });
      const isSound = url.startsWith('/library/audios/');
      return createUploadedNode(isSound ? 'audio' : kind, {
        resultUrl: url,
        name,
        mimeType: file.type,
        resultAspectRatio: await measuring,
        x: 0,
        y: 0,
      });
    },
  };
};

export interface AddOptions {
  arrange: Arrangement;
  /** The changes that add the inputs of a card. They are added together, in the order in which they were chosen. */
  addInputs?(
    added: readonly WorkflowNode[],
    nodes: readonly WorkflowNode[],
  ): readonly CanvasChange[];
  isSelected?: boolean;
}

/** Uploads files and adds them to the canvas. Fails at the end if there was trouble with any of them. */
export async function addFiles(
  files: readonly File[],
  placing: AddOptions,
  earlierTroubles: readonly string[] = [],
) {
  const troubles = [...earlierTroubles];
  const tooLarge = files.filter(({ size }) => size > MAX_ASSET_UPLOAD_BYTES);
  if (tooLarge.length > 0) {
    troubles.push(`${tooLarge.length} file(s) are too large. Maximum size is 100MB per file.`);
  }
  const sources = files.flatMap((file) => {
    if (tooLarge.includes(file)) return [];
    const kind = kindOfFile(file);
    if (!kind) troubles.push(`${file.name} is no picture, clip or sound.`);
    return kind ? fileSource(file, kind) : [];
  });
  if (files.some(isDocument)) troubles.push('Documents are for Morly: drop them into “Ask Morly”.');
  const failures = await addMedia(sources, placing);
  const [first] = failures;
  if (first) {
    const names = failures.map(({ name }) => name).join(', ');
    troubles.push(`Failed to upload ${failures.length} file(s): ${names}. ${first.reason}`);
  }
  if (troubles.length > 0) throw new Error(troubles.join(' '));
}

/** Finished uploads wait this long for others, so that they become one undo step. */
const TOGETHER_MS = 700;

/** Placeholders appear after this time, even if some shapes aren't known by then. */
const SHAPE_PATIENCE_MS = 250;

const TYPES = { image: 'Image', video: 'Video', audio: 'Audio' } as const;

/**
 * A medium is awaited as an uploaded card, which needs no room for a prompt panel. Until it is measured, it has the
 * shape of an empty card.
 */
const COMING = { resultUrl: 'coming', resultAspectRatio: '4/3', isUploadedAsset: true };

/** A medium on its way to the canvas. */
interface Comer extends MediaSource {
  id: string;
  /** Its node. Until it is loaded, a blank one of the same shape. */
  node: WorkflowNode;
  state: 'loading' | 'loaded' | 'added' | 'failed';
}

/** Loads all media at the same time and adds their nodes. Answers with those that failed. */
export async function addMedia(
  sources: readonly MediaSource[],
  { arrange, addInputs, isSelected }: AddOptions,
) {
  const { openings } = canvas.getState();
  const comers = sources.map((source): Comer => {
    const node = { ...createBlankNode(TYPES[source.kind], 0, 0), ...COMING };
    return { ...source, id: node.id, node, state: 'loading' };
  });
  addPendingMedia(comers.map(({ id, name, kind }) => ({ id, name, kind })));
  const show = keepInSight();
  // The old selection is cleared, as by a press on the canvas.
  if (isSelected && sources.length > 0) canvas.select([]);
  let selection = canvas.getState().selectedNodeIds;

  const place = () => {
    const arranged = arrange(
      comers.filter(({ state }) => state !== 'failed').map(({ node }) => node),
    );
    for (const node of arranged) {
      const { id, x, y } = node;
      const size = { width: getNodeWidth(node), height: getNodeHeight(node) };
      changePendingMedium(id, { place: { x, y }, size });
    }
    return arranged;
  };
  const measuring = comers.map(async (comer) => {
    const resultAspectRatio = await comer.measure?.();
    if (!resultAspectRatio || comer.state !== 'loading') return;
    comer.node = { ...comer.node, resultAspectRatio };
  });
  const measured = Promise.all(measuring);
  await Promise.race([measured, pause(SHAPE_PATIENCE_MS)]);
  const awaited = place();
  if (awaited.length > 0) show(awaited);
  void measured.then(place);

  let timer: ReturnType<typeof setTimeout> | undefined;
  const addLoaded = async () => {
    clearTimeout(timer);
    const loaded = comers.filter(({ state }) => state === 'loaded');
    const [first] = loaded;
    if (!first) return;
    for (const comer of loaded) comer.state = 'added';
    // The placeholders are arranged again, with the real sizes and without the failed ones.
    const arranged = place();
    // A single one stands where somebody has pointed, even upon another card.
    const isPutDown = comers.length === 1 && canvas.getState().openings === openings;
    const added = arranged.filter(({ id }) => loaded.some(({ node }) => node.id === id));
    await changeProjectOfMedium(first.id, ({ nodes: others }) => {
      const missing = added.filter(({ id }) => others.every((other) => other.id !== id));
      if (missing.length === 0) return [];
      const nodes = isPutDown ? missing : keepPlaces(missing, others);
      return addInputs?.(nodes, others) ?? [{ kind: 'add', nodes }];
    });
    removePendingMedia(loaded.map(({ id }) => id));
    const there = canvas.getNodes(arranged.map(({ id }) => id));
    if (there.length > 0) show(arranged.map((node) => canvas.getNode(node.id) ?? node));
    // If the person has selected something else meanwhile, that selection stays.
    if (!isSelected || canvas.getState().selectedNodeIds !== selection) return;
    selection = there.map(({ id }) => id);
    canvas.select(selection);
  };

  const failures: { name: string; reason: string }[] = [];
  const loading = comers.map(async (comer) => {
    const { id, name, kind, load } = comer;
    try {
      const node = await load((share) => changePendingMedium(id, { share }));
      if (kind === 'image') await preparePicture(node.resultUrl ?? '', comer.node, isSelected);
      Object.assign(comer, { node, state: 'loaded' });
      clearTimeout(timer);
      if (!addInputs) timer = setTimeout(addLoaded, TOGETHER_MS);
    } catch (error) {
      console.error(`Upload failed for ${name}:`, error);
      failures.push({ name, reason: messageOf(error) });
      comer.state = 'failed';
      removePendingMedia([id]);
    }
  });
  await Promise.all(loading);
  await addLoaded();
  return failures;
}
