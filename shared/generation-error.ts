import { sanitizeUntrustedErrorMessage } from './browser-safe-error.ts';
import { PROVIDERS } from './catalog/provider-definitions.ts';
import { joinSentences } from './failure-text.ts';
import { fieldsOf, filledTextOf } from './fields.ts';
import { MORLAVEX_PROVIDER_ID } from './morlavex-managed-models.ts';
import { MAY_HAVE_BEEN_CHARGED } from './services/charge-warning.ts';
import { findRefusal } from './services/refusals.ts';
import { shortReason } from './services/short-reason.ts';

/** The names of the catalog, of which cards shorten some. */
const PROVIDER_LABELS: Record<string, string> = {
  ...Object.fromEntries(PROVIDERS.map(({ id, name }) => [id, name])),
  pika: 'Pika',
  fal: 'Fal',
  'google-vertex': 'Vertex',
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

/** What helps for Pika's own codes. */
const RETRY_OR_SWITCH = 'Retry the same request. If it fails again, switch provider.';
const WAIT_OR_SWITCH = 'Wait a moment, then retry. If it keeps failing, switch provider.';
const ACTIONS: Record<string, string> = {
  invalid_input: 'Check the prompt, duration, resolution, and connected references, then retry.',
  content_moderation: 'Change the prompt or references and try again.',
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

const unavailable =
  /managed model service is temporarily unavailable|managed model request failed|the generation service is temporarily unavailable/i;
/** The sentences that stand for words that can't be shown. */
const notTheirWords = /^Provider (?:authorization failed|request limit reached|allowance reached)/;
const UNNAMED = /^(?:LiteLLM|Provider(?= request limit| allowance))/;
const givesNoReason = /generation failed\.?$/i;
/** Whether a service gives only a code as its reason. */
const endsInCode = /(?:^|: )[a-z\d]+(?:_[a-z\d]+)+$/i;
const refusedImage = /unable to process input image|invalid_argument/i;
const explainedImage = /pika|could not generate|could not read/i;
const tellsWhatToDo =
  /https?:|choose |before you run it again|re-attach|switch to|add (?:\w+ )?credit|top up|sign in|provider settings|please contact|rephras|different prompt|modify your|purchase more|remove the|change the/i;
/** This is advice only where nothing better is known. */
const tellsLittle = /try again|retry|check (?:the|your)/i;
/** Such a sentence is left out where trying again doesn't help, or may cost as much again. */
const vainAdvice = /(?<=[.!?])\s*(?:please )?(?:try again|retry)(?: later| shortly)?\.?$/i;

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
  const words = wordFailure(failure);
  // Whatever has replaced the words of the error, its warning stays.
  const message = failure.isUncertain ? joinSentences(words, MAY_HAVE_BEEN_CHARGED) : words;
  const action = tellsWhatHelps(message, failure) ? undefined : findAction(failure);
  const reason = providerMessage?.replace(vainAdvice, '').toLowerCase();
  const isSaid = reason && message.toLowerCase().includes(reason);
  return {
    message,
    badge: summarizeGenerationError(message, providerId),
    detail: formatGenerationErrorContext({ providerId, modelName, statusCode, code }),
    action: action && withName(action, label),
    providerLabel: label,
    providerMessage: isSaid ? undefined : providerMessage,
    code,
  };
}

type ReadFailure = ReturnType<typeof readFailure>;

const withName = (text: string, label = '') =>
  text.replaceAll('{service}', label).replace('your  ', 'your ');

/** Whether the sentence contains the advice already. Services also say "try again" where that is in vain. */
function tellsWhatHelps(message: string, { received, refusal }: ReadFailure) {
  const isInVain = refusal?.signs && !refusal.passes && received.includes(message);
  return tellsWhatToDo.test(message) || (!isInVain && tellsLittle.test(message));
}

function readFailure({ message = '', statusCode = 0, ...source }: GenerationErrorSource) {
  const isUncertain = message.includes(MAY_HAVE_BEEN_CHARGED);
  const received = shortReason(message.replace(MAY_HAVE_BEEN_CHARGED, ''));
  const provider = normalizeProviderId(source.providerId);
  const code = readCode(source.code) ?? readCode(source.providerError);
  const ownCode = code === NAMELESS ? undefined : code;
  return {
    received,
    isUncertain,
    statusCode,
    provider,
    label: provider && labelOf(provider),
    isOutside: PROVIDERS.some(({ id }) => id === provider),
    modelId: source.modelId?.toLowerCase() ?? '',
    code,
    codeAction: code && ACTIONS[code],
    refusal: isUncertain
      ? undefined
      : findRefusal({ ...source, message, statusCode, code: ownCode }),
    providerMessage: readProviderMessage(source.providerError),
    wasUnavailable: unavailable.test(received),
  };
}

/** The sentence for people. Each step replaces words of the one before it that would mislead them. */
function wordFailure(failure: ReadFailure) {
  const { received, statusCode, provider, label, isOutside, code, refusal } = failure;
  const isManaged = provider === undefined || provider === MORLAVEX_PROVIDER_ID;
  if (failure.codeAction && failure.wasUnavailable) {
    return label ? `${label} rejected this request (${code}).` : `Generation failed (${code}).`;
  }
  if (!isManaged && refusal?.sentence) return withName(refusal.sentence, label);
  const couldNot = isOutside ? `${label} could not complete this generation.` : undefined;
  let message = sanitizeUntrustedErrorMessage(isManaged ? received : ownWordsIn(failure), {
    // The general sentences for refusals are about the managed models.
    statusCode: isManaged || statusCode >= 500 ? statusCode : 0,
    fallback: couldNot ?? 'Generation failed',
    managed: isManaged,
  });
  if (couldNot && unavailable.test(message)) message = couldNot;
  if (refusal?.codeSentence && endsInCode.test(message)) {
    message = withName(refusal.codeSentence, label);
  }
  if (failure.isUncertain || (refusal && !refusal.passes))
    message = message.replace(vainAdvice, '') || message;
  // Some sentences say neither who refused nor, of our own service, its known name.
  if (label) message = message.replace(UNNAMED, label);
  // These messages are for people who start the backend themselves.
  if (code === 'credential_missing' && /to \.env$|^Server missing/.test(message)) {
    message = `${label ?? 'The'} API key is not configured.`;
  }
  return refusedImage.test(received) && !explainedImage.test(message)
    ? (refusedImageSentence(failure.modelId) ?? message)
    : message;
}

/** The HTTP statuses with which a service says what the account lacks. */
const ABOUT_ACCOUNT = [401, 403, 429];

function ownWordsIn({ received, statusCode, providerMessage, label, refusal }: ReadFailure) {
  if (refusal?.isWorded || !ABOUT_ACCOUNT.includes(statusCode)) return received;
  return (
    providerMessage ??
    `${label} rejected this request. Check your ${label} account access for this model.`
  );
}

function findAction({ received, refusal, label, isOutside, ...failure }: ReadFailure) {
  if (failure.codeAction) return failure.codeAction;
  if (isOutside && failure.wasUnavailable) {
    return `Retry. If the same request works in the ${label} dashboard, copy this error and compare the connected references.`;
  }
  return refusal?.advice ?? (givesNoReason.test(received) ? WAIT_OR_SWITCH : undefined);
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

function readProviderMessage(providerError: unknown) {
  const outer = fieldsOf(providerError);
  const said =
    filledTextOf(fieldsOf(outer.error).message) ??
    filledTextOf(outer.message) ??
    filledTextOf(outer.detail);
  if (!said) return undefined;
  const safe = sanitizeUntrustedErrorMessage(shortReason(said), {
    fallback: '',
    managed: false,
  });
  return safe && !unavailable.test(safe) && !notTheirWords.test(safe) ? safe : undefined;
}
