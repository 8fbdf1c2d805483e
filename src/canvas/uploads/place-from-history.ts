import { labelOfResolution } from '../../../shared/catalog/resolution-labels.ts';
import { listOf, textOf } from '../../../shared/fields.ts';
import type { AssetHistoryItem } from '../../../shared/library-documents.ts';
import { nearestAspectLabel, parseAspectRatioLabel } from '../../../shared/models/aspect-ratio.ts';
import { setUpByOthers } from '../../../shared/models/node-choice.ts';
import type { GenerationInput, NodeType, WorkflowNode } from '../../../shared/workflow-node.ts';
import { readNodes } from '../../document/files/read-document.ts';
import { createBlankNode } from '../../document/node-factory.ts';
import type { CanvasPoint } from '../../document/places/points.ts';
import { findPicture } from '../../document/results/node-media.ts';
import { canvas } from '../../document/store.ts';
import { measurePicture } from '../../generation/measure-results.ts';
import { createUploadedNode } from '../../generation/uploaded-nodes.ts';
import { measureVideo } from '../../generation/video-frames.ts';
import { startWithModel } from '../../models/start-model.ts';
import { continueByKeysAt } from '../focus/card-focus.ts';
import { inFreeSight, putOnCanvas } from '../view/put-on-canvas.ts';
import { aroundPoint } from './arrangements.ts';

/** The data type of an item dragged from the history; the data is its description as JSON. */
export const HISTORY_TYPE = 'application/x-history-item';

type HistoryKind = 'images' | 'videos';

export const describeHistoryItem = (kind: HistoryKind, item: AssetHistoryItem) =>
  JSON.stringify({
    kind,
    url: item.url,
    prompt: item.prompt,
    model: modelOf(item),
    inputTypes: inputTypesOf(item),
  });

/** The id of the item's model; empty for an uploaded item. */
const modelOf = ({ model, metadata }: AssetHistoryItem) =>
  textOf(model) || textOf(metadata?.modelId);

/** With the Morlavex account, the details of a result are in its metadata. */
const inputTypesOf = ({ inputTypes, metadata }: AssetHistoryItem) =>
  listOf<NodeType>(inputTypes ?? metadata?.inputTypes);

/** Adds a picture or a clip from the history in free room that is in sight. */
export const placeFromHistory = (kind: HistoryKind, item: AssetHistoryItem) =>
  place(kind, item, (node) => inFreeSight([node]));

/** Adds a dropped item from the history at the pointer. */
export function dropFromHistory(json: string, point: CanvasPoint) {
  const { kind, ...item } = JSON.parse(json);
  const arrange = aroundPoint(point);
  return place(kind, item, (node) => arrange([node]));
}

async function place(
  kind: HistoryKind,
  item: AssetHistoryItem,
  arrange: (node: WorkflowNode) => readonly WorkflowNode[],
) {
  const { openings } = canvas.getState();
  const made = await nodeFor(kind, item);
  // Any web page can start a drag with such data, so the node is checked.
  const [node] = readNodes([made]);
  // Another project may have been opened since the drop.
  if (!node || canvas.getState().openings !== openings) return;
  putOnCanvas({ kind: 'add', nodes: arrange(node) });
  continueByKeysAt(node.id);
}

function nodeFor(kind: HistoryKind, item: AssetHistoryItem) {
  const { url, prompt } = item;
  const model = modelOf(item);
  if (model) return kind === 'images' ? imageNode(item, model) : videoNode(item, model);
  const medium = { resultUrl: url, name: prompt, x: 0, y: 0 };
  return createUploadedNode(kind === 'images' ? 'image' : 'video', medium);
}

const shownAs = (item: AssetHistoryItem) =>
  ({
    prompt: item.prompt,
    resultUrl: item.url,
    status: 'success',
    generationInputs: findInputs(item),
  }) as const;

/** What the result was made from. Its prompt has the connected texts already. */
function findInputs(item: AssetHistoryItem): GenerationInput[] | undefined {
  const card = canvas.getState().nodes.find((node) => findPicture(node, item.url));
  if (card?.generationInputs) return card.generationInputs;
  // The cards of its inputs may be in another project, or deleted.
  const elsewhere = { parentNodeId: '', role: 'reference', sourceKind: 'history' };
  const inputs = inputTypesOf(item).map((type) => ({ ...elsewhere, parentNodeType: type }));
  return inputs.length > 0 ? inputs : undefined;
}

/** A card with the model that has made the result. Nobody has chosen that for the next cards. */
const cardOf = (type: 'Image' | 'Video', model: string): WorkflowNode =>
  setUpByOthers({ ...createBlankNode(type, 0, 0), ...startWithModel(type, model) });

async function imageNode(item: AssetHistoryItem, model: string): Promise<WorkflowNode> {
  const resultAspectRatio = await measurePicture(item.url);
  return {
    ...cardOf('Image', model),
    ...shownAs(item),
    // Where "1K" names no size, the card keeps the first one of its model.
    ...(labelOfResolution(model, '1K') === '1K' && { resolution: '1K' }),
    resultAspectRatio,
    aspectRatio: nearestAspectLabel(resultAspectRatio),
  };
}

async function videoNode(item: AssetHistoryItem, model: string): Promise<WorkflowNode> {
  const resultAspectRatio = await measureVideo(item.url);
  const isUpright = (parseAspectRatioLabel(resultAspectRatio) ?? 1) < 1;
  return {
    ...cardOf('Video', model),
    ...shownAs(item),
    resolution: 'Auto',
    resultAspectRatio,
    aspectRatio: isUpright ? '9:16' : '16:9',
  };
}
