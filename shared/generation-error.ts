import { sanitizeUntrustedErrorMessage, withoutSecrets } from './browser-safe-error.ts';
import { joinSentences } from './failure-text.ts';
import { fieldsOf, filledTextOf } from './fields.ts';
import { MORLAVEX_PROVIDER_ID } from './morlavex-managed-models.ts';

const PROVIDER_LABELS: Record<string, string> = {
  pika: 'Pika',
  fal: 'Fal',
  kie: 'Kie',
  runware: 'Runware',
  openrouter: 'OpenRouter',
  google: 'Google',
  'google-vertex': 'Vertex',
  xai: 'xAI',
  openai: 'OpenAI',
  [MORLAVEX_PROVIDER_ID]: 'Morlavex',
};

/** Providers by the names under which the backend reports them. */
const REPORTED_NAMES: Record<string, string> = {
  'pika api': 'pika',
  'fal.ai': 'fal',
  'kie.ai': 'kie',
  'google vertex': 'google-vertex',
  'google veo': 'google',
  'google gemini': 'google',
  'google gemini omni': 'google',
};

const OUTSIDE_PROVIDERS = ['pika', 'fal', 'kie', 'runware', 'openrouter', 'xai'];

const RETRY_OR_SWITCH = 'Retry the same request. If it fails again, switch provider.';
const WAIT_OR_SWITCH = 'Wait a moment, then retry. If it keeps failing, switch provider.';
const CHANGE_PROMPT = 'Change the prompt or references and try again.';
const ACTIONS: Record<string, string> = {
  credential_missing: 'Connect the provider in Settings → API Providers, then retry.',
  invalid_input: 'Check the prompt, duration, resolution, and connected references, then retry.',
  content_moderation: CHANGE_PROMPT,
  insufficient_balance: 'Add credit in Pika provider settings, then retry.',
  membership_required: 'This Pika model needs an upgraded Pika account.',
  rate_limited: 'Wait a moment, then retry.',
  cycle_limit_exceeded: 'Wait until the current Pika billing cycle resets, then retry.',
  provider_timeout: RETRY_OR_SWITCH,
  timed_out: RETRY_OR_SWITCH,
  provider_unavailable: WAIT_OR_SWITCH,
  admission_suspended: WAIT_OR_SWITCH,
  provider_error: 'Retry, or run the same request on Fal, Kie, or Runware.',
  internal: 'Retry shortly. If it keeps failing, switch provider.',
};

const ADD_CREDIT = 'Add credit to your account, then retry.';
const OTHER_MODEL = 'Choose another model, then retry.';

const outOfCredit =
  /insufficient(?! permission)|not enough|(?:no|any|out of) credit|current quota|billing|payment required/i;

/** What helps when a service gives no code of its own, by what its words say. */
const SAID_ACTIONS: [RegExp, string][] = [
  [/moderat|safety|content polic|provider policy|flagged|prohibited/i, CHANGE_PROMPT],
  [outOfCredit, ADD_CREDIT],
  [/(?:model\b.*|location|country|region) is not supported/i, OTHER_MODEL],
  [/maintenance|unavailable|overloaded|(?:internal|unknown) error/i, WAIT_OR_SWITCH],
];
const STATUS_ACTIONS: Record<number, string> = {
  402: ADD_CREDIT,
  403: OTHER_MODEL,
  404: OTHER_MODEL,
  410: OTHER_MODEL,
  413: 'Use fewer or smaller references, then retry.',
  500: WAIT_OR_SWITCH,
  502: WAIT_OR_SWITCH,
  503: WAIT_OR_SWITCH,
};

const unavailable =
  /managed model service is temporarily unavailable|managed model request failed|the generation service is temporarily unavailable/i;
/** The sentences that stand for words that can't be shown. */
const notTheirWords = /^Provider (?:authorization failed|request limit reached|allowance reached)/;
const UNNAMED = /^(?:LiteLLM|Provider(?= request limit| allowance))/;
const refusedKey = /(?:managed model|provider) authorization failed/i;
const requestLimit = /^Provider request limit reached/;
const namesBadKey =
  /(?:incorrect|invalid|expired) api key|api key (?:not valid|expired|was reported)/i;
const givesNoReason = /generation failed\.?$/i;
const refusedImage = /unable to process input image|invalid_argument/i;
const explainedImage = /pika|could not generate|could not read/i;
const tellsWhatToDo =
  /try again|choose |before you run it again|retry|re-attach|switch to|check (?:the|your)|add (?:\w+ )?credit|top up|sign in|provider settings/i;

interface GenerationErrorSource {
  message?: string;
  statusCode?: number;
  code?: unknown;
  providerId?: string;
  modelId?: string;
  modelName?: string;
  providerError?: unknown;
}

export interface PresentedGenerationError {
  /** The sentence that the node shows. */
  message: string;
  badge: string;
  detail?: string;
  /** What may help, unless the sentence says it already. */
  action?: string;
  providerLabel?: string;
  /** The provider's own words, when they add something. */
  providerMessage?: string;
  code?: string;
}

/** A failed generation in words for the person who asked for it. */
export function presentGenerationError(source: GenerationErrorSource): PresentedGenerationError {
  const failure = readFailure(source);
  const { label, code, statusCode, providerMessage } = failure;
  const { providerId, modelName } = source;
  const message = wordFailure(failure);
  const action = tellsWhatToDo.test(message) ? undefined : findAction(failure);
  const isSaid = providerMessage && message.toLowerCase().includes(providerMessage.toLowerCase());
  return {
    message,
    badge: summarizeGenerationError(message, providerId),
    detail: formatGenerationErrorContext({ providerId, modelName, statusCode, code }),
    action: label ? action?.replace('your account', `your ${label} account`) : action,
    providerLabel: label,
    providerMessage: isSaid ? undefined : providerMessage,
    code,
  };
}

type ReadFailure = ReturnType<typeof readFailure>;

function readFailure({ message = '', statusCode = 0, ...source }: GenerationErrorSource) {
  const received = withoutReferences(message);
  const provider = normalizeProviderId(source.providerId);
  const code = readCode(source.code) ?? readCode(source.providerError);
  return {
    received,
    // Some services answer so with another status, and a job that is found again has lost its own.
    statusCode: namesBadKey.test(received) ? 401 : statusCode,
    provider,
    label: provider && labelOf(provider),
    isOutside: provider !== undefined && OUTSIDE_PROVIDERS.includes(provider),
    modelId: source.modelId?.toLowerCase() ?? '',
    code,
    codeAction: code && ACTIONS[code],
    providerMessage: readProviderMessage(source.providerError),
    wasUnavailable: unavailable.test(received),
  };
}

/** The sentence for people. Each step replaces words of the one before it that would mislead them. */
function wordFailure(failure: ReadFailure) {
  const { received, statusCode, provider, label, isOutside, code, providerMessage } = failure;
  const isManaged = provider === undefined || provider === MORLAVEX_PROVIDER_ID;
  const couldNot = isOutside ? `${label} could not complete this generation.` : undefined;
  let message = sanitizeUntrustedErrorMessage(received, {
    statusCode,
    fallback: couldNot ?? 'Generation failed',
    managed: isManaged,
  });
  if (couldNot && unavailable.test(message)) message = couldNot;
  if (!isManaged && refusedKey.test(message)) {
    // With status 403 the key is known, and the service says what its account lacks.
    message =
      statusCode === 403
        ? (providerMessage ??
          `${label} rejected this request. Check your ${label} account access for this model.`)
        : `${label} rejected this request. Check your key in Settings → API Providers.`;
  }
  // Somebody without credit would wait for nothing.
  if (provider !== MORLAVEX_PROVIDER_ID && requestLimit.test(message)) {
    const words = [providerMessage, withoutSecrets(received)];
    message = words.find((text) => text && outOfCredit.test(text)) ?? message;
  }
  // Some sentences say neither who refused nor, of our own service, its known name.
  if (label) message = message.replace(UNNAMED, label);
  // These messages are for people who start the backend themselves.
  if (code === 'credential_missing' && /to \.env$|^Server missing/.test(message)) {
    message = `${label ?? 'The'} API key is not configured.`;
  }
  if (failure.codeAction && failure.wasUnavailable) {
    message = label ? `${label} rejected this request (${code}).` : `Generation failed (${code}).`;
  }
  return refusedImage.test(received) && !explainedImage.test(message)
    ? (refusedImageSentence(failure.modelId) ?? message)
    : message;
}

function findAction({ received, statusCode, label, isOutside, ...failure }: ReadFailure) {
  if (failure.codeAction) return failure.codeAction;
  if (isOutside && failure.wasUnavailable) {
    return `Retry. If the same request works in the ${label} dashboard, copy this error and compare the connected references.`;
  }
  const [, said] = SAID_ACTIONS.find(([words]) => words.test(received)) ?? [];
  return (
    said ??
    STATUS_ACTIONS[statusCode] ??
    (givesNoReason.test(received) ? WAIT_OR_SWITCH : undefined)
  );
}

/** The same as one text, for agents. */
export function tellGenerationError(source: GenerationErrorSource) {
  const { message, action } = presentGenerationError(source);
  return joinSentences(message, action);
}

/** The failure in a few words: its first sentence, unless that is long. */
export function summarizeGenerationError(message: string | undefined, providerId?: string) {
  const text = message?.trim();
  if (!text) return 'Task failed';
  const [sentence = text] = text.split(/(?<=\.)\s/, 1);
  if (sentence.length <= 56) return sentence;
  const provider = normalizeProviderId(providerId);
  return provider ? `${labelOf(provider)} generation failed` : 'Generation failed';
}

function refusedImageSentence(modelId: string) {
  const model = modelId.startsWith('kie-veo3')
    ? 'Kie Veo rejected the input image after upload.'
    : /^(?:vertex-)?veo-3\.1/.test(modelId)
      ? 'Google Veo rejected the input image after preprocessing.'
      : undefined;
  return model && `${model} Try Auto, or retry with a simpler JPEG/PNG.`;
}

/** No provider had a part in it, and a number explains nothing. */
const DISK_FULL = 'enospc';
/** Stands, with a status of 500, for a failure that has neither. */
const NAMELESS = 'internal_error';

/** Who failed, with what, in one line. */
export const formatGenerationErrorContext = ({
  providerId,
  modelName,
  statusCode,
  code,
}: Pick<GenerationErrorSource, 'providerId' | 'modelName' | 'statusCode'> & { code?: string }) => {
  const name = code?.toLowerCase();
  if (name === DISK_FULL) return undefined;
  const provider = normalizeProviderId(providerId);
  const numbers = name !== NAMELESS ? [statusCode, code] : statusCode === 500 ? [] : [statusCode];
  const parts = [provider && labelOf(provider), modelName, ...numbers];
  return parts.filter(Boolean).join(' · ') || undefined;
};

function normalizeProviderId(text: string | undefined) {
  const name = text?.trim().toLowerCase();
  if (!name || Object.hasOwn(PROVIDER_LABELS, name)) return name || undefined;
  if (Object.hasOwn(REPORTED_NAMES, name)) return REPORTED_NAMES[name];
  const labelled = Object.entries(PROVIDER_LABELS).find(
    ([, label]) => label.toLowerCase() === name,
  );
  return labelled?.[0] ?? name;
}

const labelOf = (provider: string) => PROVIDER_LABELS[provider] ?? provider;

function readCode(source: unknown) {
  const outer = fieldsOf(source);
  const inner = outer.providerError === undefined ? outer : fieldsOf(outer.providerError);
  const code =
    filledTextOf(source) ??
    filledTextOf(outer.code) ??
    filledTextOf(fieldsOf(inner.error).code) ??
    filledTextOf(inner.code);
  return code?.toLowerCase();
}

/** Leaves out what services add for programmers: where to read more, and numbers for their support. */
const withoutReferences = (text: string) =>
  text.split(/For more information on this error|If you believe this is an error/, 1)[0]!.trim();

function readProviderMessage(providerError: unknown) {
  const outer = fieldsOf(providerError);
  const said = filledTextOf(fieldsOf(outer.error).message) ?? filledTextOf(outer.message);
  if (!said) return undefined;
  const safe = sanitizeUntrustedErrorMessage(withoutReferences(said), {
    fallback: '',
    managed: false,
  });
  return safe && !unavailable.test(safe) && !notTheirWords.test(safe) ? safe : undefined;
}
