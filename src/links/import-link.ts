import { type Failure, messageOf } from '../../shared/failure.ts';
import type { LinkImportProgress } from '../../shared/link-downloads.ts';
import { getLinkDisplayTitle, normalizeHttpUrl } from '../../shared/link-urls.ts';
import type { NodePatch } from '../../shared/workflow-node.ts';
import { cancelLinkImport, importLinkMedia, onLinkImportProgress } from '../backend/links.ts';
import { canvas } from '../document/store.ts';
import { setLiveStatus } from '../generation/live-status.ts';
import { explainFailure } from '../generation/node-failure.ts';
import { playSuccessCue } from '../ui/sounds/ui-cues.ts';
import { changeHome, followHome, type Home, isHomeOpen } from '../workflow/home.ts';
import { createImportedNodes, replaceLink } from './imported-media.ts';
import { buildLinkUrlPatch, hasOwnTitle, linkOf } from './link-node.ts';

/** The running imports by node id. A cancelled one is removed, so that its late result is ignored. */
const running = new Map<string, Home>();
/** The cancelled imports that are still cleaning up. The next import of the same node waits for that. */
const ending = new Map<string, Promise<unknown>>();

const AT_REST: NodePatch = {
  status: 'idle',
  generationCancelable: undefined,
  errorMessage: undefined,
  generationErrorDetails: undefined,
};
const AT_WORK: NodePatch = { ...AT_REST, status: 'loading', generationCancelable: true };

const findLink = (id: string) => {
  const node = canvas.getNode(id);
  return node?.type === 'Link' ? node : undefined;
};

/** Changes the node only while it is still a link. */
const amendLink = (id: string, patch: NodePatch) =>
  canvas.changeWithoutUndo({
    kind: 'patch',
    id,
    patch: (node) => (node.type === 'Link' ? patch : {}),
  });

const tell = (id: string, phase: string, label: string) =>
  setLiveStatus(id, { status: 'pending', phase, label, detail: label });

/**
 * Downloads the media behind a link and replaces the link by them. Answers false when the node is no
 * link.
 */
export async function handleLinkGenerate(id: string, { url }: { url?: string } = {}) {
  const node = findLink(id);
  if (!node) return false;
  if (running.has(id)) return true;
  const link = normalizeHttpUrl(url) ?? linkOf(node);
  if (!link) {
    amendLink(id, { errorMessage: 'Paste a public http(s) link first.' });
    return true;
  }
  if (link !== linkOf(node)) {
    canvas.edit({ kind: 'patch', id, patch: buildLinkUrlPatch(node, link) });
  }
  const { linkPreview: preview, title } = findLink(id) ?? node;
  const ownTitle = hasOwnTitle({ title }) ? title : undefined;
  const own: Home = { openings: canvas.getState().openings };
  const isWanted = () => running.get(id) === own;
  running.set(id, own);
  amendLink(id, { ...AT_WORK, title: ownTitle ?? getLinkDisplayTitle({ preview, url: link }) });
  tell(id, 'preparing', 'Preparing download');
  try {
    await ending.get(id);
    if (!isWanted()) return true;
    const prompt = preview?.title || ownTitle || link;
    const importing = importLinkMedia({ url: link, nodeId: id, prompt }, isWanted);
    ending.set(
      id,
      importing.catch(() => {}),
    );
    const result = await importing;
    const name = result.title || findLink(id)?.title || 'Link';
    const nodes = await createImportedNodes(result, name);
    if (!isWanted()) return true;
    settle(id, own, AT_REST);
    await changeHome(own, (document) => replaceLink(id, nodes, document));
    playSuccessCue();
  } catch (error) {
    if (!isWanted()) return true;
    const isCancelled =
      (error as Failure).code === 'LINK_CANCELLED' || messageOf(error) === 'Download cancelled.';
    const message = messageOf(error) || 'Could not download this link.';
    settle(id, own, isCancelled ? AT_REST : { ...AT_REST, ...explainFailure(message) });
  }
  return true;
}

/** Cancels the download and restores the node's earlier state. */
export async function handleLinkCancel(id: string) {
  if (!findLink(id)) return false;
  const own = running.get(id);
  running.delete(id);
  amendLink(id, AT_REST);
  setLiveStatus(id, undefined);
  if (own) await cancelLinkImport(id).catch(() => {});
  return true;
}

/** Changes the node's link, as if the person had pasted it there. */
export function applyPastedLink(id: string, text: string) {
  const node = findLink(id);
  if (node) canvas.edit({ kind: 'patch', id, patch: buildLinkUrlPatch(node, text) });
}

function settle(id: string, own: Home, patch: NodePatch) {
  running.delete(id);
  setLiveStatus(id, undefined);
  // When a project is left, its nodes are already reset.
  if (isHomeOpen(own)) amendLink(id, patch);
}

function showProgress({ nodeId = '', phase, label, title }: LinkImportProgress) {
  const own = running.get(nodeId);
  const node = findLink(nodeId);
  if (!own || !node || !isHomeOpen(own)) return;
  tell(nodeId, phase === 'downloading' ? 'generating' : phase, label || 'Downloading media');
  if (title && !hasOwnTitle(node)) amendLink(nodeId, { title });
}

/**
 * Remembers the project of each import when the person leaves it, and shows its progress again when the
 * person returns.
 */
function followProjects() {
  return canvas.subscribe((now, before) => {
    if (now.openings === before.openings) return;
    for (const [id, own] of running) {
      Object.assign(own, followHome(own, now, before));
      if (isHomeOpen(own)) queueMicrotask(() => running.get(id) === own && amendLink(id, AT_WORK));
    }
  });
}

/** Follows the imports while the canvas is shown. Returns the function that stops it. */
export function followLinkImports() {
  const stops = [onLinkImportProgress(showProgress), followProjects()];
  return () => {
    for (const stop of stops) stop();
  };
}
