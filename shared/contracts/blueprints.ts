import { z } from 'zod';
import { anyObject, fields, filledText } from './kinds.ts';

const oneBlueprint = fields({ blueprintId: filledText });

export const blueprintContracts = {
  'list-blueprints': anyObject,
  'create-blueprint': anyObject,
  'get-blueprint': oneBlueprint,
  'update-blueprint': z.looseObject({ blueprintId: filledText }),
  'delete-blueprint': oneBlueprint,
};
