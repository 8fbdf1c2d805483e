import { anyObject, fields, filledText } from './kinds.ts';

export const generationContracts = {
  'backend-address': anyObject,
  'image-generation': anyObject,
  'video-generation': anyObject,
  'generation-status': fields({ nodeId: filledText, workflowId: filledText.optional() }),
};
