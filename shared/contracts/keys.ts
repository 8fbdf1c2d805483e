import { z } from 'zod';
import { BALANCE_PROVIDER_IDS } from '../provider-keys.ts';
import { anyObject, fields, filledText, text } from './kinds.ts';

const providerKeys = fields({ providerId: filledText, keys: z.record(text, text) });

export const keyContracts = {
  'validate-keys': providerKeys,
  'save-keys': providerKeys.extend({ activate: z.boolean().optional() }),
  'key-status': anyObject,
  'delete-keys': fields({ providerId: filledText }),
  'kie-balance': anyObject,
  'provider-balance': fields({ providerId: z.enum(BALANCE_PROVIDER_IDS) }),
  'xai-sign-in-start': anyObject,
  'xai-sign-in-status': anyObject,
  'xai-mode': fields({ mode: z.enum(['api-key', 'oauth']) }),
  'xai-disconnect': anyObject,
};
