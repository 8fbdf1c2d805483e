import { fields, filledText, text } from './kinds.ts';

export const linkContracts = {
  'link-preview': fields({ url: filledText }),
  'link-import': fields({
    url: filledText,
    nodeId: filledText.optional(),
    prompt: text.optional(),
  }),
  'cancel-link-import': fields({ nodeId: filledText }),
  'cookie-browsers': fields({}),
  'set-cookie-browser': fields({ browserId: filledText }),
};
