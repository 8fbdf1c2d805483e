/*
 * Turns what is dragged over the window into nodes on the canvas. While a drag moves, its types
 * and items decide what a drop would do, and the surface shows that as a promise; the contents are
 * read only at the drop. A single file that suits the card under the pointer fills that card.
 * Anything else goes to handleDrop, which takes one kind of content: the application's own drag
 * types come before files, files before addresses, and addresses before text. Slow work runs as a
 * promise that is handed to showOutcome.
 */
import { countWithNoun } from '../../shared/count.ts';
import { messageOf } from '../../shared/failure.ts';
import { kindOfFile } from '../../shared/media-types.ts';
import { getUploadedAssetDisplayName } from '../../shared/uploaded-asset-name.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { callShell } from '../backend/shell.ts';
import { toCanvas } from '../document/places/points.ts';
import { canvas } from '../document/store.ts';
import { createUploadedImageNode, saveImageDataUrlAsNode } from '../generation/uploaded-nodes.ts';
import { createNodeForText } from '../links/index.ts';
import { showOutcome } from '../ui/alerts.tsx';
import { promiseDrop } from '../ui/drop-place.ts';
import { isTextEntryTarget } from '../ui/key-target.ts';
import { acceptedFileKind, fillNode } from './actions/fill-node.ts';
import { BLUEPRINT_TYPE, moveBlueprint, placeDraggedBlueprint } from './blueprints/placing.ts';
import { giveKeysTo } from './focus/card-focus.ts';
import { screenPointOf } from './surface/surface-element.ts';
import { addFiles, addMedia } from './uploads/add-media.ts';
import { type Arrangement, aroundPoint } from './uploads/arrangements.ts';
import { nameOfAddress, readDropped } from './uploads/dropped-content.ts';
import { listFolderMedia } from './uploads/folder-files.ts';
import { dropFromHistory, HISTORY_TYPE } from './uploads/place-from-history.ts';
import { dropReference, REFERENCE_TYPE } from './uploads/reference-node.ts';
import { putOnCanvas } from './view/put-on-canvas.ts';

/** Adds dropped files, pictures, links and texts to the canvas, at the pointer. */
export function listenForDrops(surface: HTMLElement) {
  const listening = new AbortController();
  const { signal } = listening;
  // Undefined means that the drag is over or is left to others. An empty string means that it is
  // handled here, but a drop at this place promises nothing.
  const show = (promise?: string) => promiseDrop(surface, promise);
  const onDrag = (event: DragEvent) => {
    const { dataTransfer: data, target } = event;
    if (!data || event.defaultPrevented || isForField(data, target)) return show();
    // Without this, the browser would open the file in place of the application.
    event.preventDefault();
    // Beside the surface a drag is still taken from the browser, but refused with the effect
    // "none".
    const isOver = surface.contains(target as Node);
    // A blueprint follows the pointer itself, so it needs no promise in words and returns before
    // one is made.
    if (data.types.includes(BLUEPRINT_TYPE)) {
      data.dropEffect = isOver ? 'copy' : 'none';
      return moveBlueprint(pointOf(event));
    }
    const promise = isOver ? describeDrop(data, target) : '';
    data.dropEffect = promise ? 'copy' : 'none';
    show(promise);
  };
  const onDrop = (event: DragEvent) => {
    const { dataTransfer: data, target } = event;
    // This comes before the checks, because a drop that is left to a field ends the drag as well.
    show();
    if (!data || event.defaultPrevented || isForField(data, target)) return;
    event.preventDefault();
    if (!surface.contains(target as Node)) return;
    giveKeysTo(target as Element);
    const cardId = findCardFor(data, target);
    // The files are taken while the event lasts, since the browser empties the transfer
    // afterwards. findCardFor accepts no second file, so the first one is the one it judged.
    const [file] = data.files;
    if (cardId && file) showOutcome(fillByDrop(cardId, file));
    else handleDrop(event, data);
  };
  const onLeave = ({ relatedTarget }: DragEvent) => {
    // Crossing from one element to another names the one that is entered, and the promise stays.
    // Without such an element the pointer has left the window.
    if (!relatedTarget) show();
  };
  // The browser would carry the marked letters of a name onto the canvas.
  const onDragStart = (event: DragEvent) => {
    if (event.target instanceof HTMLInputElement) event.preventDefault();
  };
  window.addEventListener('dragstart', onDragStart, { signal });
  window.addEventListener('dragover', onDrag, { signal });
  window.addEventListener('drop', onDrop, { signal });
  window.addEventListener('dragleave', onLeave, { signal });
  return () => listening.abort();
}

/**
 * Text that is dragged over a field belongs to the field. Files are handled here even then.
 */
const isForField = ({ types }: DataTransfer, target: EventTarget | null) =>
  isTextEntryTarget(target) && !types.includes('Files');

/** The empty card under the pointer that can take the dragged file. */
function findCardFor({ items }: DataTransfer, target: EventTarget | null) {
  const [file, another] = [...items].filter(({ kind }) => kind === 'file');
  const id = (target as Element).closest<HTMLElement>('[data-node-id]')?.dataset.nodeId;
  // A file of the type "image/png" counts as "image", which has to be the kind that the card
  // accepts. With a second file no card is chosen, and both go to the canvas.
  const isTaken = id && !another && file?.type.split('/')[0] === acceptedFileKind(id);
  return isTaken ? id : undefined;
}

async function fillByDrop(id: string, file: File) {
  // fillNode returns its trouble as a result. Throwing it makes the promise reject, which is how
  // showOutcome learns of it.
  const trouble = await fillNode(id, file);
  if (trouble) throw new Error(`Failed to upload ${file.name}. ${trouble}`);
}

/** Says what a drop would do; empty when the dragged data can't be used. */
function describeDrop(data: DataTransfer, target: EventTarget | null) {
  // During a drag the browser withholds the contents, so getData would be of no use here.
  const { types, items } = data;
  if (findCardFor(data, target)) return 'Put this file into the node';
  const files = [...items].filter(({ kind }) => kind === 'file').length;
  if (types.includes('Files'))
    return `Add ${files > 1 ? countWithNoun(files, 'file') : 'this file'} here`;
  if (types.includes(REFERENCE_TYPE)) return 'Add this asset here';
  if (types.includes(HISTORY_TYPE)) return 'Add this here';
  // Links and pictures from a page often carry plain text too, so they have to be recognized
  // before it.
  if (types.includes('text/html') || types.includes('text/uri-list')) return 'Add this here';
  return types.includes('text/plain') ? 'Add this text here' : '';
}

/**
 * The viewport is read at each event, since the same pixel is another place after the canvas has
 * moved or zoomed.
 */
const pointOf = (event: DragEvent) => toCanvas(screenPointOf(event), canvas.getState().viewport);

function handleDrop(event: DragEvent, data: DataTransfer) {
  const point = pointOf(event);
  // getData gives an empty string for a type that the drag doesn't carry, so the checks below pass
  // on to the next kind.
  const [reference, item] = [data.getData(REFERENCE_TYPE), data.getData(HISTORY_TYPE)];
  if (reference) return dropReference(reference, point);
  if (item) return dropFromHistory(item, point);
  const blueprintId = data.getData(BLUEPRINT_TYPE);
  if (blueprintId) return showOutcome(placeDraggedBlueprint(blueprintId, point));
  // This has to run before anything is awaited, as the transfer can't be read once the event is
  // over.
  const { files, folders, addresses, text } = readDropped(data);
  const arrange = aroundPoint(point);
  if (files.length + folders.length > 0) showOutcome(addDroppedFiles(files, folders, arrange));
  else if (addresses.length > 0) showOutcome(addDroppedPicture(addresses, arrange));
  else if (text) putOnCanvas({ kind: 'add', nodes: arrange([createNodeForText(text)]) });
}

/**
 * That is 73,400,320 bytes. A picture of exactly this size is still accepted.
 */
const MOST_PICTURE_BYTES = 70 * 1024 * 1024;

/** Adds dropped files, and the files in dropped folders. */
async function addDroppedFiles(
  files: readonly File[],
  folders: readonly FileSystemDirectoryEntry[],
  arrange: Arrangement,
) {
  // Unreadable folders and pictures that are too large are gathered here, and go to addFiles with
  // the rest.
  const troubles: string[] = [];
  const inside = await Promise.all(
    folders.map((folder) =>
      listFolderMedia(folder).catch((error) => {
        // A folder that fails counts as empty. Otherwise Promise.all would reject, and the other
        // files would be lost with it.
        troubles.push(messageOf(error));
        return [];
      }),
    ),
  );
  const found = [...files, ...inside.flat()].filter((file) => {
    // Only pictures have this limit; files of other kinds go on to addFiles whatever their size.
    const isTooLarge = kindOfFile(file) === 'image' && file.size > MOST_PICTURE_BYTES;
    const name = getUploadedAssetDisplayName(file.name);
    if (isTooLarge) troubles.push(`${name} is too large. Maximum image size is 70MB.`);
    return !isTooLarge;
  });
  // The call is made even when no file is left, because it also carries the troubles.
  await addFiles(found, { arrange, isSelected: true }, troubles);
}

/** Adds a dropped picture from the first of its addresses that works. */
async function addDroppedPicture(addresses: readonly string[], arrange: Arrangement) {
  const load = async (onProgress: (share: number) => void): Promise<WorkflowNode> => {
    // The shell downloads the picture and reports no progress.
    onProgress(1);
    let reason: unknown;
    for (const address of addresses) {
      try {
        // The await is needed: without it a rejection would leave the function past the catch, and
        // the next address would never be tried.
        return await importImageUrlAsNode(address);
      } catch (error) {
        reason = error;
      }
    }
    // With three addresses that all fail, this is the error of the third.
    throw reason;
  };
  // The name comes from the first address, even if a later one provides the picture.
  const name = nameOfAddress(addresses[0] ?? '');
  const [failure] = await addMedia([{ name, kind: 'image', load }], {
    arrange,
    isSelected: true,
  });
  if (failure) throw new Error(failure.reason || 'The image could not be imported.');
}

async function importImageUrlAsNode(address: string) {
  // The place of the drop isn't known here; it is in the arrangement that goes to addMedia.
  const place = { x: 0, y: 0, prompt: nameOfAddress(address) };
  // A data address holds the picture itself, so there is nothing for the shell to download.
  if (address.startsWith('data:')) return saveImageDataUrlAsNode({ ...place, dataUrl: address });
  const { url } = await callShell('import-image-url', { url: address, prompt: place.prompt });
  return createUploadedImageNode({ ...place, resultUrl: url });
}
