import {
  getInstagramUsername,
  getThreadsUsername,
  type LinkPreview,
} from '../../shared/link-preview.ts';
import { extractPastedLinkUrl, getLinkSupport, normalizeHttpUrl } from '../../shared/link-urls.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { createBlankNode, createTextNode } from '../document/node-factory.ts';

/** The link that the node stands for, whatever was written into it. */
export const linkOf = ({ linkUrl, prompt }: Pick<WorkflowNode, 'linkUrl' | 'prompt'>) =>
  normalizeHttpUrl(linkUrl) ?? extractPastedLinkUrl(prompt);

/** A name that nobody has given gives way to that of what the link leads to. */
export const hasOwnTitle = ({ title = '' }: Pick<WorkflowNode, 'title'>) =>
  title !== '' && title !== 'Link';

export function linkHandleTitle(link: unknown) {
  const name = getInstagramUsername(link) || getThreadsUsername(link);
  return name && `@${name}`;
}

type Titled = Pick<WorkflowNode, 'title' | 'linkPreview'>;

/** What changes in a node that gets another link, or none. */
export function buildLinkUrlPatch(node: Titled, text: string): NodePatch {
  const support = getLinkSupport(text);
  const { url } = support;
  const handle = linkHandleTitle(url);
  // The name of the page before would be wrong for this one.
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

/** A card for a link. Its preview comes by itself. */
export function createLinkNode(url = ''): WorkflowNode {
  const blank = createBlankNode('Link', 0, 0);
  return { ...blank, ...buildLinkUrlPatch(blank, url) };
}

/** For words that came from elsewhere: a link alone is one, and a note that mentions one stays a note. */
export function createNodeForText(text: string) {
  const link = extractPastedLinkUrl(text);
  return link ? createLinkNode(link) : createTextNode(text);
}

/** A preview as the node keeps it. */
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
