import type { AgentRunAttachment } from '../../shared/agent/run.ts';
import { fieldsOf, listOf } from '../../shared/fields.ts';
import { toLibraryUrl } from '../../shared/library-url.ts';
import { getUploadedAssetDisplayName } from '../../shared/uploaded-asset-name.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { CallOrigin } from '../agents/canvas-tools.ts';
import type { ToolWish } from '../agents/tools/read-operation.ts';
import { inRowsInSight, stackedBeside } from '../canvas/uploads/arrangements.ts';
import { canvas } from '../document/store.ts';
import { createUploadedNode } from '../generation/uploaded-nodes.ts';

/**
 * Puts the attached files on the canvas that a tool call connects, unless they are there already. The
 * assistant knows them by the ids of their attachments. `latestIds` are the nodes that it has created last.
 * Answers with the ids of the new cards.
 */
export async function placeUsedAttachments(
  { toolName, input }: ToolWish,
  attachments: readonly AgentRunAttachment[],
  { target, runId, latestIds }: CallOrigin & { latestIds: readonly string[] },
) {
  if (toolName !== 'connectNodes') return [];
  const call = JSON.stringify(input);
  const isNamed = (id: string) => id !== '' && call.includes(JSON.stringify(id));
  const used = new Map(
    attachments
      .filter(({ nodeId, id = '' }) => !nodeId && isNamed(id) && !canvas.getNode(id))
      .map((attachment) => [attachment.id, attachment]),
  );
  const cards = await Promise.all([...used.values()].map(createCard));
  const added = cards.flatMap((card) => card ?? []);
  const { nodes, openings } = canvas.getState();
  if (added.length === 0 || openings !== target.openings) return [];
  const user = nodes.find(({ id }) => isNamed(id)) ?? canvas.getNode(latestIds[0] ?? '');
  // Inputs of one card stand beside it. Those of several stand in a row, with room for what is made from each.
  const arrange = user && countTargets(input) === 1 ? stackedBeside(user) : inRowsInSight();
  const placed = arrange(added);
  canvas.editForAgent([{ kind: 'add', nodes: placed }], runId);
  return placed.map(({ id }) => id);
}

const countTargets = (input: unknown) =>
  new Set(listOf(fieldsOf(input).connections).map((one) => JSON.stringify(fieldsOf(one).target)))
    .size;

async function createCard(attachment: AgentRunAttachment): Promise<WorkflowNode | undefined> {
  const { id, previewKind, imageUrls, videoUrl, audioUrl, name, mediaType } = attachment;
  const kind = (videoUrl && 'video') || (audioUrl && 'audio') || previewKind;
  const url = videoUrl ?? audioUrl ?? imageUrls?.[0];
  if (!id || !kind || !url) return undefined;
  const medium = { resultUrl: toLibraryUrl(url), name: getUploadedAssetDisplayName(name) };
  const node = await createUploadedNode(kind, { ...medium, mimeType: mediaType, x: 0, y: 0 });
  return { ...node, id };
}
