/*
 * Declares the requests for workflows and for what is kept beside them: drafts, queues, covers and
 * uploaded documents. Reading is repeatable, and so is keeping a draft or a whole queue, whereas
 * changing a queue by lines, moving and deleting are not. 'save-workflow' lies between: it may be
 * sent again only if its payload has a filled `opening`, by which the receiver recognises the
 * repetition.
 */
import type { KeptDraft } from '../draft.ts';
import type {
  RememberedAccount,
  StoredDocument,
  UploadedDocuments,
  WaitingQueue,
  WorkflowDocument,
  WorkflowSaveResult,
  WorkflowSummary,
} from '../library-documents.ts';
import {
  anyObject,
  type Done,
  type Kinds,
  noFields,
  once,
  type RequestContracts,
  repeatable,
  typed,
  writingFiles,
} from './request.ts';

const oneWorkflow = ({ fields, filledText }: Kinds) => fields({ workflowId: filledText });

export const projectRequests = {
  'append-draft': {
    // `anyObject` is taken from the kinds here and hides the imported function of the same name. A
    // field needs the contract itself, not the function that returns it.
    payload: ({ z, anyObject, fields, filledText, text }) => {
      // The form of `base`, which may be missing even when `start` is given.
      const savedState = fields({ revision: z.int(), openingId: text.optional() });
      return fields({
        // Whose draft it is, since a session can end before the last words are sent.
        accountId: text.optional(),
        workflowId: filledText,
        opening: fields({ id: filledText, version: z.int() }),
        draft: anyObject,
        start: fields({
          base: savedState.optional(),
          isWhole: z.boolean(),
        }).optional(),
      });
    },
    answer: typed<Done>(),
    delivery: repeatable,
  },
  'read-draft': {
    payload: oneWorkflow,
    answer: typed<KeptDraft | undefined>(),
    delivery: repeatable,
  },
  'unsaved-canvases': {
    payload: noFields,
    answer: typed<KeptDraft[]>(),
    delivery: repeatable,
  },
  'discard-draft': {
    // Uses `text` where `oneWorkflow` uses `filledText`, so an empty id passes here.
    payload: ({ fields, text }) => fields({ workflowId: text }),
    answer: typed<Done>(),
    delivery: repeatable,
  },
  'keep-queue': {
    // `queue` may be null but not left out, so a payload that forgets it is refused instead of
    // being taken for null.
    payload: ({ fields, filledText, text }) =>
      fields({ accountId: text.optional(), workflowId: filledText, queue: text.nullable() }),
    answer: typed<Done>(),
    delivery: repeatable,
  },
  'change-queue': {
    // Carries single lines instead of the whole queue. Each entry of `lines` is a pair of an index
    // counted from 0 and a text, such as `[2, '…']`. It isn't sent again after a lost answer,
    // unlike 'keep-queue'.
    payload: ({ z, fields, filledText, text }) =>
      fields({
        accountId: text.optional(),
        workflowId: filledText,
        firstLine: text,
        lineCount: z.int().min(1).max(1_000_000),
        lines: z.array(z.tuple([z.int().min(0), text])),
      }),
    answer: typed<Done>(),
    delivery: once,
  },
  'read-queue': {
    payload: oneWorkflow,
    answer: typed<string | null>(),
    delivery: repeatable,
  },
  'waiting-queues': {
    payload: noFields,
    answer: typed<WaitingQueue[]>(),
    delivery: repeatable,
  },
  'save-workflow': {
    payload: anyObject,
    answer: typed<WorkflowSaveResult>(),
    delivery: { mayRepeat: { knownBy: 'opening' }, isPaidOrder: false, isAwaitedAtEnd: true },
  },
  'get-workflow': {
    payload: oneWorkflow,
    answer: typed<WorkflowDocument>(),
    delivery: repeatable,
  },
  'get-public-workflow': {
    payload: oneWorkflow,
    answer: typed<StoredDocument>(),
    delivery: repeatable,
  },
  'recent-workflows': {
    // Both fields may be left out. A limit of 0 is refused and doesn't mean an empty list.
    payload: ({ z, fields }) =>
      fields({
        limit: z.int().min(1).max(100).optional(),
        offset: z.int().min(0).optional(),
      }),
    answer: typed<WorkflowSummary[]>(),
    delivery: repeatable,
  },
  'workflow-accounts': {
    payload: oneWorkflow,
    answer: typed<RememberedAccount[]>(),
    delivery: repeatable,
  },
  'move-workflow': {
    payload: ({ fields, filledText }) =>
      fields({ workflowId: filledText, targetAccountId: filledText }),
    answer: typed<Done>(),
    delivery: once,
  },
  'delete-workflow': {
    payload: oneWorkflow,
    answer: typed<Done>(),
    delivery: once,
  },
  'set-cover': {
    payload: ({ fields, filledText }) => fields({ workflowId: filledText, coverUrl: filledText }),
    answer: typed<{ success: true; coverUrl: string }>(),
    delivery: once,
  },
  'upload-documents': {
    // The payload names only the workflow; the documents aren't part of it. As it writes files,
    // the shell asks before closing.
    payload: ({ fields, filledText }) => fields({ workflowId: filledText.max(128) }),
    answer: typed<UploadedDocuments>(),
    delivery: writingFiles,
  },
} satisfies RequestContracts;
