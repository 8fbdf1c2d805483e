/*
 * Turns drags over the window into changes of the canvas. While something is dragged, onDrag tells
 * the browser whether it can be dropped and writes what would happen into a data attribute of the
 * surface. On the drop, a single fitting file fills the empty card under the pointer, and anything
 * else goes to takeDrop, which picks the first kind of content it finds. Files and pictures are
 * then loaded asynchronously, but keep the arrangement that was fixed at the moment of the drop.
 */
import { countWithNoun } from '../../../shared/count.ts';
import { messageOf } from '../../../shared/failure.ts';
import { getUploadedAssetDisplayName } from '../../../shared/uploaded-asset-name.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { callShell } from '../../backend/shell.ts';
import { placeInRows } from '../../document/places/place-in-rows.ts';
import { toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import {
  createUploadedImageNode,
  saveImageDataUrlAsNode,
} from '../../generation/uploaded-nodes.ts';
import { createNodeForText } from '../../links/index.ts';
import { showAlert } from '../../ui/alerts.tsx';
import { isTextEntryTarget } from '../../ui/key-target.ts';
import { fileKindFor, fillNode } from '../actions/fill-node.ts';
import { BLUEPRINT_TYPE, moveBlueprint, putDownDragged } from '../blueprints/placing.ts';
import { screenPointOf, visibleBox } from '../surface/surface-element.ts';
import { type Arrangement, bringFiles, bringMedia, kindOfFile } from './bring-media.ts';
import { nameOfAddress, readDropped } from './dropped-content.ts';
import { mediaIn } from './folder-files.ts';
import { dropFromHistory, HISTORY_TYPE } from './place-from-history.ts';
import { dropReference, REFERENCE_TYPE } from './reference-node.ts';

/** Files, pictures of web pages and texts that are dropped on the canvas stand where they were let go. */
export function takeDrops(surface: HTMLElement) {
  // One signal removes the three listeners together when the returned function is called.
  const listening = new AbortController();
  const { signal } = listening;
  // Without a text, the attribute is removed rather than left empty.
  const show = (promise = '') => {
    if (promise) surface.dataset.canvasDropping = promise;
    else delete surface.dataset.canvasDropping;
  };
  const onDrag = (event: DragEvent) => {
    const { dataTransfer: data, target } = event;
    if (!data || isForField(data, target)) return show();
    // Anywhere else the window would open the file in place of the application.
    event.preventDefault();
    const isOver = surface.contains(target as Node);
    if (data.types.includes(BLUEPRINT_TYPE)) {
      // A dragged blueprint moves along with the pointer instead of being announced by a text.
      data.dropEffect = isOver ? 'copy' : 'none';
      return moveBlueprint(pointOf(event));
    }
    const promise = isOver ? describeDrop(data, target) : '';
    data.dropEffect = promise ? 'copy' : 'none';
    show(promise);
  };
  const onDrop = (event: DragEvent) => {
    const { dataTransfer: data, target } = event;
    show();
    if (!data || isForField(data, target)) return;
    event.preventDefault();
    // Outside the surface the drop is swallowed: the window doesn't open the file, and the canvas
    // stays as it is.
    if (!surface.contains(target as Node)) return;
    const cardId = findCardFor(data, target);
    const [file] = data.files;
    if (cardId && file) fillByDrop(cardId, file);
    else takeDrop(event, data);
  };
  const onLeave = ({ relatedTarget }: DragEvent) => {
    // Moving from one element to the next also fires dragleave, but then relatedTarget is the
    // element entered. It is null when the drag leaves the window.
    if (!relatedTarget) show();
  };
  window.addEventListener('dragover', onDrag, { signal });
  window.addEventListener('drop', onDrop, { signal });
  window.addEventListener('dragleave', onLeave, { signal });
  return () => listening.abort();
}

/**
 * Text dragged to a text field is left to the browser, which inserts it. Files are handled here
 * even above a field.
 */
const isForField = ({ types }: DataTransfer, target: EventTarget | null) =>
  isTextEntryTarget(target) && !types.includes('Files');

/** An empty card under the pointer that takes the file, as if one had chosen it there. */
function findCardFor({ items }: DataTransfer, target: EventTarget | null) {
  // With two or more files, another is set and no card takes them, so they are added to the canvas
  // instead.
  const [file, another] = [...items].filter(({ kind }) => kind === 'file');
  const id = (target as Element).closest<HTMLElement>('[data-node-id]')?.dataset.nodeId;
  // The part before the slash is compared: image/png fits a card whose file kind is image.
  const isTaken = id && !another && file?.type.split('/')[0] === fileKindFor(id);
  return isTaken ? id : undefined;
}

/**
 * Nobody awaits this, so trouble is reported here and not returned.
 */
async function fillByDrop(id: string, file: File) {
  const trouble = await fillNode(id, file);
  if (trouble) showAlert(`Failed to upload ${file.name}. ${trouble}`);
}

/** What will happen; nothing where the drag brings nothing of use. */
function describeDrop(data: DataTransfer, target: EventTarget | null) {
  // During a drag the browser reveals the types and the kinds of items, but not the data. The text
  // can therefore rest on these alone.
  const { types, items } = data;
  if (findCardFor(data, target)) return 'Put this file into the card';
  const files = [...items].filter(({ kind }) => kind === 'file').length;
  // Files come before the text types, because a drag can carry both, and takeDrop prefers the
  // files to addresses and text too.
  if (types.includes('Files'))
    return `Add ${files > 1 ? countWithNoun(files, 'file') : 'this file'} here`;
  if (types.includes(REFERENCE_TYPE)) return 'Add this asset here';
  if (types.includes(HISTORY_TYPE)) return 'Add this here';
  if (types.includes('text/html') || types.includes('text/uri-list')) return 'Add this here';
  return types.includes('text/plain') ? 'Add this text here' : '';
}

const pointOf = (event: DragEvent) => toCanvas(screenPointOf(event), canvas.getState().viewport);

function takeDrop(event: DragEvent, data: DataTransfer) {
  const point = pointOf(event);
  // The data can be read only while the drop event runs, so all of it is fetched before anything
  // is awaited. A type that is absent gives an empty string.
  const [reference, item] = [data.getData(REFERENCE_TYPE), data.getData(HISTORY_TYPE)];
  if (reference) return dropReference(reference, point);
  if (item) return dropFromHistory(item, point);
  const blueprintId = data.getData(BLUEPRINT_TYPE);
  if (blueprintId) return putDownDragged(blueprintId, point);
  const { files, folders, addresses, text } = readDropped(data);
  const visible = visibleBox();
  // Point and visible area are held from the drop on. Moving the view during a long upload doesn't
  // shift where the cards land.
  const arrange: Arrangement = (nodes) => placeInRows(nodes, point, visible);
  if (files.length + folders.length > 0) bringFound(files, folders, arrange);
  else if (addresses.length > 0) bringPicture(addresses, arrange);
  else if (text) {
    const nodes = arrange([createNodeForText(text)]);
    // The nodes are added first, so that the selection names nodes that exist.
    canvas.edit({ kind: 'add', nodes });
    canvas.select(nodes.map(({ id }) => id));
  }
}

const MOST_PICTURE_BYTES = 70 * 1024 * 1024;

/** Files, and those that lie in folders. */
async function bringFound(
  files: readonly File[],
  folders: readonly FileSystemDirectoryEntry[],
  arrange: Arrangement,
) {
  // Collects what went wrong with folders and large pictures and hands it to bringFiles, so one
  // bad item doesn't stop the others.
  const troubles: string[] = [];
  const inside = await Promise.all(
    folders.map((folder) =>
      mediaIn(folder).catch((error) => {
        // A folder that fails counts as empty, and the other folders are still brought.
        troubles.push(messageOf(error));
        return [];
      }),
    ),
  );
  // Loose files come first, then the contents of the folders in the order of the drop. The limit
  // concerns pictures, and one of exactly 73,400,320 bytes still passes.
  const found = [...files, ...inside.flat()].filter((file) => {
    const isTooLarge = kindOfFile(file) === 'image' && file.size > MOST_PICTURE_BYTES;
    const name = getUploadedAssetDisplayName(file.name);
    if (isTooLarge) troubles.push(`${name} is too large. Maximum image size is 70MB.`);
    return !isTooLarge;
  });
  await bringFiles(found, { arrange, isSelected: true }, troubles);
}

/** The first address that leads to a picture. */
async function bringPicture(addresses: readonly string[], arrange: Arrangement) {
  const load = async (onProgress: (share: number) => void): Promise<WorkflowNode> => {
    // Nobody knows how far the shell is with it.
    onProgress(1);
    // Addresses are tried in order until one works: if the second succeeds, the third isn't asked.
    // If all fail, the reason of the last one is thrown. takeDrop calls this with at least one
    // address.
    let reason: unknown;
    for (const address of addresses) {
      try {
        return await importPicture(address);
      } catch (error) {
        reason = error;
      }
    }
    throw reason;
  };
  // The name comes from the first address, even if a later one leads to the picture.
  const name = nameOfAddress(addresses[0] ?? '');
  // One item goes in, so the first failure is the one to report.
  const [failure] = await bringMedia([{ name, kind: 'image', load }], {
    arrange,
    isSelected: true,
  });
  if (failure) showAlert(failure.reason || 'The image could not be imported.');
}

async function importPicture(address: string) {
  const place = { x: 0, y: 0, prompt: nameOfAddress(address) };
  // A data address contains the picture itself and is saved directly. Any other is fetched by the
  // shell, and the node gets the address that the shell returns.
  if (address.startsWith('data:')) return saveImageDataUrlAsNode({ ...place, dataUrl: address });
  const { url } = await callShell('import-image-url', { url: address, prompt: place.prompt });
  return createUploadedImageNode({ ...place, resultUrl: url });
}
