/*
 * Decides which models an agent may generate with, and which saved key or sign-in pays for them.
 * The catalog is turned into public descriptions once, when the module loads, while the saved
 * keys, their validation records and the xAI sign-in are read afresh on each call. Listing and
 * resolving both start from those provider states: listing splits the providers into usable and
 * unavailable ones, and resolving returns one model with its keys or throws a Failure. Keys leave
 * this module only in the resolved result, because the listing copies chosen fields out of a state
 * instead of passing the state on.
 */
import { join } from 'node:path';
import { MAX_CONNECTED_INPUTS } from '../../../shared/catalog/common.ts';
import type {
  ImageModelEntry,
  ProviderDefinition,
  VideoModelEntry,
} from '../../../shared/catalog/types.ts';
import { Failure } from '../../../shared/failure.ts';
import { fieldsOf } from '../../../shared/fields.ts';
import { offerImageModel, offerVideoModel } from '../../../shared/models/offered-model.ts';
import {
  getImageGenerationAttemptCount,
  IMAGE_MODELS,
  isEndedModel,
  PROVIDERS,
  VIDEO_MODELS,
} from '../../../shared/providers.ts';
import { configFolder } from '../../application-folder.ts';
import { isPikaConfigured } from '../../services/pika/api.ts';
import {
  fingerprintKeys,
  keysOf,
  validationFile,
} from '../../services/providers/key-validations.ts';
import { getXaiOAuthStatus } from '../../services/xai-oauth/index.ts';
import { readSecretJson } from '../../utils/secret-json.ts';

/**
 * Whether a key or a sign-in pays for a generation. It stays the same once the generation was
 * accepted.
 */
export type CredentialMode = 'api-key' | 'oauth';

/**
 * Fields of both catalog kinds are optional here, so test `type` or the field itself before
 * relying on one.
 */
export type PublicModel = { type: 'image' | 'video'; id: string } & Partial<ImageModelEntry> &
  Partial<VideoModelEntry> & {
    quickGenerationSupported: boolean;
    /**
     * Set only when quickGenerationSupported is false. resolveValidatedModel then throws it as its
     * error text.
     */
    quickGenerationUnavailableReason?: string;
    /**
     * Present on image models only, and 0 when the catalog entry gives no maxInputImages.
     */
    quickGenerationMaxInputImages?: number;
  };

export interface ResolvedModel {
  provider: string;
  model: PublicModel;
  /**
   * Empty for 'oauth', even when an API key is saved for the same provider.
   */
  keys: Record<string, string>;
  credentialMode: CredentialMode;
}

const SETUP = 'Open Morlavex Settings → API Providers, enter your key and select Validate.';
const NEEDS_MOTION =
  'Requires source-video motion-control mode, which quick generation does not accept. Use a Morlavex canvas for this model.';

/** Reads a file with keys. The original error is hidden, since it may contain secrets and paths. */
function readConfiguration(name: string, path: string) {
  try {
    return readSecretJson(path);
  } catch {
    throw new Failure(
      `Morlavex ${name} cannot be read. Open Settings → API Providers to repair the configuration.`,
    );
  }
}

interface ProviderState {
  provider: ProviderDefinition;
  keys: Record<string, string>;
  /**
   * True when none of the provider's keys is an empty string. It says nothing about whether the
   * keys work.
   */
  isConfigured: boolean;
  /** When the saved keys were last checked successfully. */
  validatedAt?: string;
  /**
   * Can be true for xAI alone, also while credentialMode is 'api-key'.
   */
  isSignedIn: boolean;
  credentialMode: CredentialMode;
}

/**
 * The saved keys and sign-ins right now. Keys from environment variables don't count as permission
 * to spend.
 */
function readProviderStates(): ProviderState[] {
  // An unreadable file throws here, so one damaged file stops listing and resolving for every
  // provider, not just for one.
  const saved = readConfiguration('api-keys.json', join(configFolder(), 'api-keys.json'));
  const proofs = readConfiguration('api-key-validations.json', validationFile());
  const signIn = getXaiOAuthStatus();
  // Without its configuration Pika gets no state at all: it is in neither list, and resolving one
  // of its models gives the same error as an unknown id.
  const offered = PROVIDERS.filter(({ id }) => id !== 'pika' || isPikaConfigured());
  return offered.map((provider) => {
    const keys = keysOf(provider, fieldsOf(saved[provider.id]));
    // A provider with several keys needs all of them: values of 'x' and '' count as not
    // configured.
    const isConfigured = !Object.values(keys).includes('');
    const { fingerprint, validatedAt } = fieldsOf(proofs[provider.id]);
    // A validation record counts only when its fingerprint equals that of the keys saved now, so a
    // record made for other keys doesn't prove these.
    const isProven = isConfigured && fingerprint === fingerprintKeys(provider, keys);
    const isXai = provider.id === 'xai';
    return {
      provider,
      keys,
      isConfigured,
      ...(isProven && isDate(validatedAt) && { validatedAt }),
      isSignedIn: isXai && signIn.connected,
      credentialMode: isXai && signIn.activeMode === 'oauth' ? 'oauth' : 'api-key',
    };
  });
}

/**
 * Date.parse gives NaN for text that it can't read, so a record with a damaged date counts as no
 * validation.
 */
const isDate = (value: unknown): value is string =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value));

/**
 * The selected mode alone decides. With 'oauth' selected and no sign-in, xAI is unavailable even
 * if a validated key is saved, and a sign-in doesn't help while the key is selected.
 */
const isAvailable = ({ credentialMode, isSignedIn, validatedAt }: ProviderState) =>
  credentialMode === 'oauth' ? isSignedIn : validatedAt !== undefined;

/**
 * A catalog field that isn't named here is not copied into the public description, so a new field
 * stays hidden from agents until it is added.
 */
const PUBLIC_FIELDS = [
  'id',
  'name',
  'provider',
  'aliases',
  'capabilityModelId',
  'supportsImageToImage',
  'supportsMultiImage',
  'supportsVariations',
  'maxInputImages',
  'supportsTransparentBackground',
  'supportsTextToVideo',
  'supportsImageToVideo',
  'supportsReferenceImages',
  'maxReferenceImages',
  'supportsReferenceVideos',
  'maxReferenceVideos',
  'supportsReferenceAudios',
  'maxReferenceAudios',
  'maxTotalReferences',
  'locksAspectRatioToInput',
  'supportsVideoExtend',
  'supportsVideoEdit',
  'supportsAudio',
  'recommended',
  'durations',
  'resolutions',
  'qualities',
  'aspectRatios',
];

function describeModel(
  type: 'image' | 'video',
  entry: ImageModelEntry | VideoModelEntry,
): PublicModel {
  const fields = entry as unknown as Record<string, unknown>;
  const known = PUBLIC_FIELDS.filter((field) => fields[field] !== undefined);
  // Such a model stays in the list with the reason why it can't be used, and resolveValidatedModel
  // refuses it.
  const needsMotion = entry.id.endsWith('-motion-control');
  const { maxInputImages = 0 } = entry as Partial<ImageModelEntry>;
  // The clone keeps nested lists apart from the shared catalog. Later spreads win over the copied
  // fields, so supportsVariations stays true only if four pictures take a single attempt, and is
  // false if they take four.
  return {
    type,
    id: entry.id,
    ...structuredClone(Object.fromEntries(known.map((field) => [field, fields[field]]))),
    quickGenerationSupported: !needsMotion,
    ...(needsMotion && { quickGenerationUnavailableReason: NEEDS_MOTION }),
    // Here one request is sent, and some services make one picture for each.
    ...(fields.supportsVariations === true && {
      supportsVariations: getImageGenerationAttemptCount(entry.id, 4) === 1,
    }),
    ...(type === 'image' && {
      quickGenerationMaxInputImages: Math.min(maxInputImages, MAX_CONNECTED_INPUTS),
    }),
  };
}

/**
 * Ended models are included, unlike in OFFERED_MODELS. resolveValidatedModel searches this list,
 * so a job that was started with a model can still be followed after that model is no longer
 * offered.
 */
const MODELS = [
  ...IMAGE_MODELS.map((entry) => describeModel('image', offerImageModel(entry))),
  ...VIDEO_MODELS.map((entry) => describeModel('video', offerVideoModel(entry))),
];

/** The models that agents are offered where their provider is connected. */
export const OFFERED_MODELS = MODELS.filter(
  (model) => !isEndedModel(model) && PROVIDERS.some(({ id }) => id === model.provider),
);

/**
 * The models that an agent may use, and for the other providers what the person has to set up
 * first.
 */
export function listGenerationModels({
  type,
  providerId,
}: {
  type?: 'image' | 'video';
  providerId?: string;
}) {
  // This tests the full catalog, not the states. A known provider that readProviderStates leaves
  // out therefore gives two empty lists instead of this error.
  if (providerId !== undefined && !PROVIDERS.some(({ id }) => id === providerId)) {
    throw new Failure('Unknown BYOK provider');
  }
  const states = readProviderStates().filter(
    ({ provider }) => providerId === undefined || provider.id === providerId,
  );
  // The type filter applies to models, not to providers: a connected provider without a model of
  // the wanted type is still listed, with an empty `models`.
  return {
    credentialSource: 'desktop-local-connections',
    modelScope:
      'Models supported by Morlavex. Provider permissions, credits and availability are checked when generating.',
    providers: states.filter(isAvailable).map(({ provider, credentialMode, validatedAt }) => ({
      id: provider.id,
      name: provider.name,
      connected: true,
      ...(credentialMode === 'oauth'
        ? { credentialSource: 'supergrok-oauth' }
        : { credentialSource: 'desktop-local-api-key', validated: true, validatedAt }),
      models: OFFERED_MODELS.filter(
        (model) => model.provider === provider.id && (type === undefined || model.type === type),
      ),
    })),
    unavailable: states
      .filter((state) => !isAvailable(state))
      .map((state) => ({ id: state.provider.id, name: state.provider.name, ...explain(state) })),
  };
}

/**
 * Expects an unavailable state. For 'oauth' that means there is no sign-in, and for a configured
 * key that its validation record is missing, unusable or made for other keys.
 */
function explain({ credentialMode, isConfigured }: ProviderState) {
  if (credentialMode === 'oauth') {
    return {
      status: 'connection_required',
      detail:
        'The selected SuperGrok connection is unavailable. Open Morlavex Settings → API Providers and reconnect SuperGrok or select API Key.',
    };
  }
  return isConfigured
    ? {
        status: 'validation_required',
        detail: `The saved key has no matching successful validation record. ${SETUP}`,
      }
    : { status: 'not_configured', detail: `No saved API key is configured. ${SETUP}` };
}

/** The model with the keys that pay for it. The keys must never be part of an answer. */
export function resolveValidatedModel({
  modelId,
  type,
  credentialMode: wanted,
}: {
  modelId: string;
  type: 'image' | 'video';
  /**
   * The mode that a job was accepted with. It wins over the mode selected now, so changing the
   * setting doesn't change who pays for a job under way. Leave it out to use the current
   * selection.
   */
  credentialMode?: CredentialMode;
}): ResolvedModel {
  const model = MODELS.find((one) => one.id === modelId && one.type === type);
  const state = readProviderStates().find(({ provider }) => provider.id === model?.provider);
  if (!model || !state) {
    throw new Failure(
      'Unknown BYOK model. Call listGenerationModels for exact supported model IDs.',
    );
  }
  if (!model.quickGenerationSupported) {
    throw new Failure(model.quickGenerationUnavailableReason ?? '');
  }
  const { id: provider, name } = state.provider;
  const credentialMode = wanted ?? state.credentialMode;
  // Neither mode falls back to the other, so a request can't be charged to a credential that
  // wasn't chosen. Asking for 'oauth' with a provider other than xAI throws, as isSignedIn is
  // false there.
  if (credentialMode === 'oauth') {
    if (state.isSignedIn) return { provider, model, keys: {}, credentialMode };
    throw new Failure(
      'The SuperGrok connection is unavailable. Reconnect SuperGrok in Morlavex Settings → API Providers.',
    );
  }
  if (state.validatedAt) return { provider, model, keys: state.keys, credentialMode };
  throw new Failure(`The ${name} API key must be configured and validated. ${SETUP}`);
}
