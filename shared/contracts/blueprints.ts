/*
 * Declares the requests that list, create, read, change and delete blueprints. The two that only
 * read may be sent again when an answer is lost; the three that change something may not.
 */
import type { BlueprintDocument, BlueprintSummary } from '../library-documents.ts';
import {
  anyObject,
  type Done,
  type Kinds,
  once,
  type RequestContracts,
  repeatable,
  typed,
} from './request.ts';

const oneBlueprint = ({ fields, filledText }: Kinds) => fields({ blueprintId: filledText });

export const blueprintRequests = {
  'list-blueprints': {
    payload: anyObject,
    answer: typed<BlueprintSummary[]>(),
    delivery: repeatable,
  },
  'create-blueprint': {
    payload: anyObject,
    answer: typed<BlueprintDocument>(),
    delivery: once,
  },
  'get-blueprint': {
    payload: oneBlueprint,
    answer: typed<BlueprintDocument>(),
    delivery: repeatable,
  },
  'update-blueprint': {
    // Checks only the id. Unlike `fields`, `looseObject` keeps the unlisted fields, so the changes
    // themselves reach the handler.
    payload: ({ z, filledText }) => z.looseObject({ blueprintId: filledText }),
    answer: typed<BlueprintDocument>(),
    delivery: once,
  },
  'delete-blueprint': {
    payload: oneBlueprint,
    answer: typed<Done>(),
    delivery: once,
  },
} satisfies RequestContracts;
