import {
  getInstagramUsername,
  getThreadsUsername,
  type LinkPreview,
} from '../../shared/link-preview.ts';
import { extractPastedLinkUrl, getLinkSupport, normalizeHttpUrl } from '../../shared/link-urls.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { createBlankNode, createTextNode } from '../document/node-factory.ts';

/** The node's link, or the one that is found in its text. */
export const linkOf = ({ linkUrl, prompt }: Pick<WorkflowNode, 'linkUrl' | 'prompt'>) =>
  normalizeHttpUrl(linkUrl) ?? extractPastedLinkUrl(prompt);

/** Whether the person has named the node. Otherwise its name comes from the linked page. */
export const hasOwnTitle = ({ title = '' }: Pick<WorkflowNode, 'title'>) =>
  title !== '' && title !== 'Link';

export function linkHandleTitle(link: unknown) {
  const name = getInstagramUsername(link) || getThreadsUsername(link);
  return name && `@${name}`;
}

type Titled = Pick<WorkflowNode, 'title' | 'linkPreview'>;

/** The changes for a node that gets another link, or none. */
export function buildLinkUrlPatch(node: Titled, text: string): NodePatch {
  const support = getLinkSupport(text);
  const { url } = support;
  const handle = linkHandleTitle(url);
  // The name of the previous page doesn't fit the new link.
  const isGiven = hasOwnTitle(node) && node.title !== node.linkPreview?.title;
  return {
    prompt: url ?? '',
    linkUrl: url ?? '',
    title: handle || (isGiven ? node.title : 'Link'),
    errorMessage: undefined,
    generationErrorDetails: undefined,
    linkPreviewStatus: url ? 'loading' : 'idle',
    linkPreview:
      support.level === 'invalid'
        ? undefined
        : {
            url: support.url,
            title: handle,
            siteName: handle || undefined,
            support: support.level,
            supportReason: support.reason,
          },
  };
}

/** A node for a link. Its preview is loaded automatically. */
export function createLinkNode(url = ''): WorkflowNode {
  const blank = createBlankNode('Link', 0, 0);
  return { ...blank, ...buildLinkUrlPatch(blank, url) };
}

/** A node for pasted text: a link if the text is nothing else, otherwise a text. */
export function createNodeForText(text: string) {
  const link = extractPastedLinkUrl(text);
  return link ? createLinkNode(link) : createTextNode(text);
}

/** The preview in the form in which the node stores it. */
export const normalizeLinkPreview = (
  said: Partial<LinkPreview> | undefined,
  link = '',
): LinkPreview => ({
  url: said?.url || link,
  title: said?.title ?? '',
  description: said?.description ?? '',
  siteName: said?.siteName ?? '',
  imageUrl: said?.imageUrl ?? null,
  faviconUrl: said?.faviconUrl ?? '',
  support: said?.support,
  supportReason: said?.supportReason,
});
