import { z } from 'zod';
import { anyObject, fields, filledText, text } from './kinds.ts';

const oneWorkflow = fields({ workflowId: filledText });

const savedState = fields({ revision: z.int(), openingId: text.optional() });

export const projectContracts = {
  'append-draft': fields({
    workflowId: filledText,
    opening: fields({ id: filledText, version: z.int() }),
    draft: anyObject,
    start: fields({ base: savedState.optional(), isWhole: z.boolean() }).optional(),
  }),
  'read-draft': oneWorkflow,
  'unsaved-canvases': fields({}),
  'discard-draft': fields({ workflowId: text }),
  'keep-queue': fields({ workflowId: filledText, queue: text.nullable() }),
  'change-queue': fields({
    workflowId: filledText,
    firstLine: text,
    lineCount: z.int().min(1).max(1_000_000),
    lines: z.array(z.tuple([z.int().min(0), text])),
  }),
  'read-queue': oneWorkflow,
  'waiting-queues': fields({}),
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
