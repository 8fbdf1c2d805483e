/*
 * Declares the requests that preview and import links, cancel an import and choose the browser for
 * cookies.
 */
import type { CookieBrowserList, LinkImportResult } from '../link-downloads.ts';
import type { LinkPreview } from '../link-preview.ts';
import {
  noFields,
  once,
  type RequestContracts,
  repeatable,
  typed,
  writingFiles,
} from './request.ts';

export const linkRequests = {
  'link-preview': {
    // Takes any filled text, not only an absolute address, so text that can't be parsed as one
    // still reaches the handler.
    payload: ({ fields, filledText }) => fields({ url: filledText }),
    answer: typed<LinkPreview>(),
    delivery: repeatable,
  },
  'link-import': {
    // 'cancel-link-import' names an import by its node, so one sent without `nodeId` gives it
    // nothing to name. The shell asks before closing, but the process doesn't finish the import
    // before it exits.
    payload: ({ fields, filledText, text }) =>
      fields({
        url: filledText,
        nodeId: filledText.optional(),
        prompt: text.optional(),
      }),
    answer: typed<LinkImportResult>(),
    delivery: { ...writingFiles, isAwaitedAtEnd: false },
  },
  'cancel-link-import': {
    payload: ({ fields, filledText }) => fields({ nodeId: filledText }),
    answer: typed<{ cancelled: boolean }>(),
    delivery: repeatable,
  },
  'cookie-browsers': {
    payload: noFields,
    answer: typed<CookieBrowserList>(),
    delivery: once,
  },
  'set-cookie-browser': {
    payload: ({ fields, filledText }) => fields({ browserId: filledText }),
    answer: typed<CookieBrowserList>(),
    delivery: once,
  },
} satisfies RequestContracts;
