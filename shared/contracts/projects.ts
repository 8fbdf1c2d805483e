import { z } from 'zod';
import { anyObject, fields, filledText, text } from './kinds.ts';

const oneWorkflow = fields({ workflowId: filledText });

const ownCanvas = { workflowId: filledText.optional() };

export const projectContracts = {
  'append-draft': fields({ ...ownCanvas, version: z.int(), draft: anyObject }),
  'read-draft': fields(ownCanvas),
  'discard-draft': fields(ownCanvas),
  'keep-queue': fields({ workflowId: filledText, queue: text.nullable() }),
  'read-queue': oneWorkflow,
  'save-workflow': anyObject,
  'get-workflow': oneWorkflow,
  'get-public-workflow': oneWorkflow,
  'recent-workflows': fields({
    limit: z.int().min(1).max(100).optional(),
    offset: z.int().min(0).optional(),
  }),
  'workflow-accounts': oneWorkflow,
  'move-workflow': fields({ workflowId: filledText, targetAccountId: filledText }),
  'delete-workflow': oneWorkflow,
  'set-cover': fields({ workflowId: filledText, coverUrl: filledText }),
  'upload-documents': fields({ workflowId: filledText.max(128) }),
};
