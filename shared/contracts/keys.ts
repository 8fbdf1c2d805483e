/*
 * Declares the requests that check, save and delete provider keys, read balances and handle the
 * xAI sign-in. `BALANCE_PROVIDER_IDS` is the one import here from the key types that exists at run
 * time, because a contract needs the list itself.
 */
import {
  BALANCE_PROVIDER_IDS,
  type KeyCheck,
  type ProviderBalance,
  type ProviderKeyStatus,
  type XaiSignInStart,
  type XaiSignInStatus,
} from '../provider-keys.ts';
import {
  anyObject,
  type Done,
  type Kinds,
  once,
  type RequestContracts,
  repeatable,
  typed,
} from './request.ts';

/**
 * Shared by checking and saving, so both take keys in the same form. The names in `keys` are free,
 * and an empty value passes this contract.
 */
const providerKeys = ({ z, fields, filledText, text }: Kinds) =>
  fields({ providerId: filledText, keys: z.record(text, text) });

export const keyRequests = {
  'validate-keys': {
    payload: providerKeys,
    answer: typed<KeyCheck>(),
    delivery: repeatable,
  },
  'save-keys': {
    // `activate` is added only for saving. In 'validate-keys' it would be dropped, since `fields`
    // passes on listed fields only.
    payload: (kinds) => providerKeys(kinds).extend({ activate: kinds.z.boolean().optional() }),
    answer: typed<Done>(),
    delivery: once,
  },
  'key-status': {
    payload: anyObject,
    answer: typed<Record<string, ProviderKeyStatus>>(),
    delivery: repeatable,
  },
  'delete-keys': {
    payload: ({ fields, filledText }) => fields({ providerId: filledText }),
    answer: typed<Done>(),
    delivery: once,
  },
  'kie-balance': {
    payload: anyObject,
    answer: typed<{ credits: number | null }>(),
    delivery: once,
  },
  'provider-balance': {
    // Ids outside the list are refused here, before the handler runs, whereas the key requests
    // take any filled id.
    payload: ({ z, fields }) => fields({ providerId: z.enum(BALANCE_PROVIDER_IDS) }),
    answer: typed<{ balance: ProviderBalance }>(),
    delivery: repeatable,
  },
  'xai-sign-in-start': {
    payload: anyObject,
    answer: typed<XaiSignInStart>(),
    delivery: once,
  },
  'xai-sign-in-status': {
    payload: anyObject,
    answer: typed<XaiSignInStatus>(),
    delivery: repeatable,
  },
  'xai-mode': {
    payload: ({ z, fields }) => fields({ mode: z.enum(['api-key', 'oauth']) }),
    answer: typed<Done & XaiSignInStatus>(),
    delivery: once,
  },
  'xai-disconnect': {
    payload: anyObject,
    answer: typed<Done>(),
    delivery: once,
  },
} satisfies RequestContracts;
