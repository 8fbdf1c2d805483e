import { messageOf } from '../../shared/failure.ts';
import { pause } from '../../shared/pause.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { fetchLinkPreview } from '../backend/links.ts';
import { canvas } from '../document/store.ts';
import { hasOwnTitle, linkOf, normalizeLinkPreview } from './link-node.ts';

/** Waits until the person has stopped typing an address. */
const WRITING_MS = 250;

const isAwaiting = (node: WorkflowNode, link: string) =>
  node.type === 'Link' && node.linkPreviewStatus === 'loading' && linkOf(node) === link;

/** Loads the preview of each link as soon as the person has entered it or asked for its preview. */
export function loadLinkPreviews() {
  const asked = new Set<string>();

  async function load(id: string, link: string) {
    const key = `${id} ${link}`;
    if (asked.has(key)) return;
    asked.add(key);
    await pause(WRITING_MS);
    const node = canvas.getNode(id);
    const patchFor = node && isAwaiting(node, link) ? await ask(link) : undefined;
    asked.delete(key);
    if (!patchFor) return;
    canvas.changeWithoutUndo({
      kind: 'patch',
      id,
      // The node may have another link by now, whose own preview counts.
      patch: (current) => (isAwaiting(current, link) ? patchFor(current) : {}),
    });
  }

  function look() {
    for (const node of canvas.getState().nodes) {
      if (node.type !== 'Link' || node.linkPreviewStatus !== 'loading') continue;
      const link = linkOf(node);
      if (link) load(node.id, link);
    }
  }

  look();
  return canvas.subscribe(({ nodes }, before) => {
    if (nodes !== before.nodes) look();
  });
}

/** Loads the preview of a link that came with a project, a copied card or the assistant. */
export const askForPreview = (id: string) =>
  canvas.changeWithoutUndo({ kind: 'patch', id, patch: { linkPreviewStatus: 'loading' } });

async function ask(link: string): Promise<(node: WorkflowNode) => NodePatch> {
  try {
    const linkPreview = normalizeLinkPreview(await fetchLinkPreview(link), link);
    return (node) => ({
      linkPreview,
      linkPreviewStatus: 'ready',
      ...(linkPreview.title && !hasOwnTitle(node) && { title: linkPreview.title }),
    });
  } catch (error) {
    const supportReason = messageOf(error) || 'Could not load preview';
    return ({ linkPreview }) => ({
      linkPreviewStatus: 'error',
      linkPreview: { ...linkPreview, url: link, supportReason },
    });
  }
}
