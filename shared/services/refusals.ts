import { countWithNoun } from '../count.ts';
import { Failure } from '../failure.ts';
import { CHECK_CLOCK } from '../failure-text.ts';
import { textOf } from '../fields.ts';
import { plainWordsOf } from './answer-words.ts';

/** A reason for which services refuse an order, or fail to carry it out. */
export interface Refusal {
  code: string;
  /**
   * What the codes and sentences of such answers have in common, as `plainWordsOf` writes them. Each
   * service has its own, and changes them, so these are stems and not whole sentences.
   */
  signs?: RegExp;
  /** The HTTP statuses that mean this when the answer's words don't say more. */
  statuses?: readonly number[];
  /** The sentence that replaces the service's own words, where these mislead or say nothing. */
  sentence?: string;
  /** What the check of a key says instead. */
  keySentence?: string;
  /** What the person can do. "{service}" stands for the name of the service. */
  advice?: string;
  /** The sentence in place of a mere code, such as "UNSAFE_UPLOAD". */
  codeSentence?: string;
  /** Whether the error's message is written for people already. */
  isWorded?: true;
  /** Whether the reason lies in the key or its account. */
  isAboutAccount?: true;
  /** Whether it passes by itself, so that waiting helps if the service says how long. */
  passes?: true;
}

export const CONTENT_REFUSED = 'content_refused';
const SOUND_REFUSED = 'sound_refused';
export const SERVICE_UNAVAILABLE = 'service_unavailable';
const OTHER_MODEL = 'Choose another model, then retry.';

const DAY_LIMIT_REACHED = {
  code: 'day_limit_reached',
  sentence: "{service}'s limit for today is used up.",
  advice: 'Retry tomorrow, or raise the limit in your {service} account.',
  isAboutAccount: true,
} as const;
const ACCOUNT_CLOSED = {
  code: 'account-closed',
  sentence: '{service} has closed or locked this account. Ask its support.',
  isAboutAccount: true,
} as const;
const SETTINGS_REFUSED = {
  code: 'settings_refused',
  advice: 'Check the prompt, duration, resolution, and connected references, then retry.',
};
const BUDGET_REACHED = {
  code: 'budget_reached',
  keySentence: "This account's spending limit is reached. Raise it at {service}.",
  advice: 'Raise this limit in your {service} account, then retry.',
  isAboutAccount: true,
} as const;
const OUT_OF_ORDER = {
  code: SERVICE_UNAVAILABLE,
  advice: 'Wait a moment, then retry. If it keeps failing, switch provider.',
  passes: true,
} as const;
const KEY_ENDED = {
  code: 'key-ended',
  sentence: '{service} no longer takes this key. Make a new one.',
  isAboutAccount: true,
} as const;
const RATE_LIMITED = {
  code: 'rate_limited',
  sentence: '{service} request limit reached. Try again shortly.',
  passes: true,
} as const;

const INPUT =
  '(?<!number of )(?:images?|pictures?|videos?|audio|files?|urls?)\\b(?! (?:size|resolution|generation|edit|model))';
/** A word that is neither about the result nor about the way of an input to the service. */
const WORD = "(?!generat|creat|produc|return|show|output|upload)[\\w.']+";
const BETWEEN = `(?:${WORD} ){0,5}`;
const BROKEN_INPUT = new RegExp(
  [
    `(?:invalid|unsupported|corrupt(?:ed)?|unable to|failed to|could not|cannot) ${BETWEEN}${INPUT}`,
    `${INPUT} ${BETWEEN}(?:invalid|unsupported|corrupt|too (?:small|short|long|low)|(?:fetch|(?:down)?load) (?:error|failed)|must be at least|(?:not|cannot) (?:be )?(?:valid|accessible|${WORD}ed)\\b)`,
    '\\bbase64|\\bmime ?type',
  ].join('|'),
);

const CREDIT = '(?:credits?|balance|funds?|quota)\\b';
const CREDIT_MISSING = new RegExp(
  [
    `\\b(?:insufficient|not enough|lacks?|no|any|out of|exhausted|low|zero|negative|all available|more|add|buy|purchase) (?:\\w+ ){0,3}${CREDIT}`,
    `\\b${CREDIT}[^|]{0,50}(?:insufficient|exhausted|depleted|used up|too low|not enough|empty|run out|ran out)`,
    'current quota|top(?:ping)? up|\\bbilling\\b|payment (?:method|required|failed|declined)|overdue|past due|unpaid|余额|欠费',
  ].join('|'),
);

const KEY = '(?:keys?|credentials?|tokens?|jwt|auth|authentication|signature)\\b';
const WRONG_KEY = new RegExp(
  [
    `\\b(?:incorrect|invalid|wrong|unknown|malformed|bad|missing|no|unrecogni[sz]ed)\\b[^|]{0,40}\\b${KEY}`,
    `\\b(?:${KEY}|user\\b)[^|]{0,40}(?:invalid|incorrect|wrong|malformed|missing|\\bnot (?:valid|found|recogni[sz]ed|exist)|unknown)`,
    'no user found|unregistered|unauthori[sz]ed|unauthenticated|not (?:authenticated|logged in)|authentication (?:is )?(?:required|failed|error)',
  ].join('|'),
);

/** An answer often has the signs of several reasons. The first one counts: the most precise are first. */
const REFUSALS: readonly Refusal[] = [
  {
    code: 'key_restricted',
    signs:
      /\bscopes?\b|insufficient permissions?|\bacls?\b|restricted (?:api )?key|key (?:is |does |has |may )?not (?:authori[sz]ed|allowed|permitted|have)/,
    sentence: "This {service} key isn't allowed to do this.",
    advice: 'Allow it in your {service} account, or make a new key.',
    isAboutAccount: true,
  },
  {
    code: 'api_switched_off',
    signs:
      /(?:api|service) (?:is |has )?(?:been )?(?:disabled|not (?:been )?(?:enabled|used|activated))|access not configured/,
    keySentence: "{service} is switched off in this key's project. Switch on its API there.",
    advice: 'Switch this API on in your {service} project, wait a few minutes, then retry.',
    isAboutAccount: true,
  },
  {
    code: 'billing_missing',
    signs:
      /billing (?:account|disabled|to be enabled|(?:is )?not (?:enabled|active))|enable billing|\blimit(?: value)? 0\b(?!\.)/,
    sentence: "{service} doesn't make this for free accounts.",
    keySentence: "This key's project has no billing. Turn it on at {service}.",
    advice: 'Set up billing in your {service} account, then retry.',
    isAboutAccount: true,
  },
  {
    code: 'not_served_here',
    signs:
      /(?:country|region|territory|location)\b[^|]*(?:not (?:supported|available|allowed|served)|unsupported|restricted|denied|blocked)|(?:not (?:supported|available|served)|unsupported) [^|]*(?:country|region|territory|location)|provider terms of service/,
    codeSentence: "{service} doesn't serve this country.",
    keySentence: "{service} doesn't serve this country. If you use a VPN, turn it off.",
    advice: OTHER_MODEL,
  },
  {
    code: 'organization_policy',
    signs: /\borg(?:ani[sz]ation(?:'s)?)? policy/,
    sentence: "Your organization doesn't allow this.",
    advice: 'Ask its administrator, or choose another model.',
  },
  // This also speaks of rules that were broken, but another prompt doesn't help any more.
  {
    ...ACCOUNT_CLOSED,
    signs:
      /(?:account|access|team) (?:\w+ ){0,3}(?:suspended|terminated|banned|deactivated|disabled) [^|]*(?:violat|polic|terms)/,
  },
  {
    code: 'prompt_too_long',
    signs: /\d characters\b|prompt length|(?:prompt|text|string) (?:is )?too long/,
    advice: 'Shorten the prompt, then retry.',
  },
  // These come before refused content, since some settings are called "moderation" or "safety".
  {
    ...SETTINGS_REFUSED,
    signs:
      /unknown (?:parameter|name|field|variant)|unsupported (?:use|parameter)|(?:must|should) be (?:between|less|greater|one of)/,
  },
  // The check of the content is itself out of order.
  {
    ...OUT_OF_ORDER,
    signs: /(?:safety|moderation|content) (?:\w+ ){0,5}(?:unavailable|timed out|overloaded)/,
  },
  {
    code: SOUND_REFUSED,
    signs:
      /(?:output|generated) (?:audio|sound) [^|]*(?:sensitive|polic|safety|moderat|flagged)|issue with the audio|audio filtered/,
    codeSentence: '{service} refused the sound by its content rules.',
    advice: 'Turn the sound off, or change the prompt.',
  },
  {
    code: CONTENT_REFUSED,
    signs:
      /moderat|\bsafety\b|\bunsafe\b|(?:content|usage|use|provider) polic|violat[^|]{0,60} polic|guideline|flagged|\bnsfw\b|sensitive|prohibited (?:content|use)|content (?:blocked|filter|violat|security)|blocklist|inappropriate|sexual|nudity|violen|prominent people|public figure|celebrit|likeness|real (?:people|person)|children|\bminors?\b|harmful|(?:human|real) face|filtered|third party content|prompt was (?:blocked|rejected)|risk control|responsible ai|invalid (?:provider )?content|copyright|recitation|rephras|different prompt|\bspii\b|敏感|违规|审核/,
    codeSentence: '{service} refused this by its content rules.',
    advice: 'Change the prompt or references and try again.',
  },
  {
    code: 'key_limit_reached',
    signs:
      /key limit|limit exceeded for (?:this|your) key|key (?:has )?(?:exceeded|reached)|key (?:total|hourly|daily|monthly|spending) limit/,
    keySentence: "This key's limit is reached. Raise it at {service}.",
    advice: "Raise this key's limit in your {service} account, then retry.",
    isAboutAccount: true,
    passes: true,
  },
  { ...BUDGET_REACHED, signs: /(?:monthly|weekly|daily|your|project) budget|spend(?:ing)? cap/ },
  // Google names a delay of some seconds beside the quota of a whole day.
  { ...DAY_LIMIT_REACHED, signs: /per day per (?:project|model)|per (?:project|model) per day/ },
  {
    code: 'quota_reached',
    signs: /quota increase/,
    sentence: "{service}'s limit for this model is reached.",
    advice: 'Retry in a minute, or raise the limit in your {service} account.',
    isAboutAccount: true,
  },
  {
    ...RATE_LIMITED,
    signs:
      /credits? [^|]*reserved|concurren(?:t|cy) [^|]*(?:limit|exceeded)|per (?:minute|second)\b|\brpm\b|(?:retry|try again) (?:in|after) \d/,
  },
  {
    ...DAY_LIMIT_REACHED,
    signs:
      /(?:limit|quota|requests)[^|]*(?:per day|daily|\brpd\b)|(?:per day|daily|\brpd\b)[^|]*(?:limit|quota)/,
  },
  // Some services say in one sentence that either the credits or this limit are used up.
  { ...BUDGET_REACHED, signs: /^(?!.*\bcredits\b).*(?:spend|spending|usage) limit/ },
  {
    code: 'credit_missing',
    signs: CREDIT_MISSING,
    statuses: [402],
    keySentence: 'This account has no credit. Add some at {service}.',
    advice: 'Add credit to your {service} account, then retry.',
    isAboutAccount: true,
  },
  {
    code: 'model_unavailable',
    signs:
      /model\b[^|]{0,90}(?:not found|not exist|deprecated|retired|discontinued|not supported)|(?:not a valid|invalid|unknown) model\b|\bmodalit|no longer (?:runs|available|supported)/,
    statuses: [404, 410],
    advice: OTHER_MODEL,
  },
  {
    code: 'too_large',
    signs:
      /too large|length limit exceeded|size exceeds|token count [^|]*exceeds|exceeds? [^|]{0,40}(?:\bsize|\d ?mi? ?b|\bbytes)\b|too many (?:\w+ )?(?:images|videos|files|references)|at most \d+ (?:input )?(?:items|images|videos|files)/,
    statuses: [413],
    advice: 'Use fewer or smaller references, then retry.',
  },
  {
    ...RATE_LIMITED,
    signs: /rate limit|too many requests|resource (?:has been )?exhausted|quota exceeded|频繁/,
    statuses: [429],
  },
  {
    code: 'input_refused',
    signs: BROKEN_INPUT,
    advice: 'Check the connected references, then retry.',
  },
  {
    ...SETTINGS_REFUSED,
    signs:
      /(?:field|parameter|argument|value)\b[^|]{0,40}(?:required|invalid|missing|not allowed)|missing (?:required )?(?:parameter|field)|invalid (?:[a-z]+ )?(?:value|combination|size|resolution)|\bonly [^|]{0,40} supported|supported (?:[a-z]+ ){1,3}are\b|should be '|expected one of|allowed (?:options|values)|cannot be empty|validation error|supported (?:[a-z]+ ){1,2}\d|contains an invalid argument/,
  },
  {
    ...OUT_OF_ORDER,
    signs:
      /overload|maintenance|unavailable|high demand|capacity|paused|(?:internal|unknown|server|service) error|timed? ?out/,
    statuses: [500, 502, 503, 504],
  },
  {
    code: 'clock',
    signs: /\biat and exp\b|reasonable timeframe|\b(?:clock|system time)\b/,
    sentence: CHECK_CLOCK,
    isAboutAccount: true,
  },
  {
    code: 'restricted-to-website',
    signs: /referr?er|\b(?:android|ios) (?:client|app)/,
    sentence:
      'This key only works on a website or in an app. Lift that restriction in its settings.',
    isAboutAccount: true,
  },
  {
    code: 'restricted-to-address',
    signs:
      /\bip\b[^|]{0,60}(?:restrict|block|not (?:authori[sz]ed|allowed|permitted|on|in)\b)|white ?list|allow ?list/,
    sentence: "This key only works from certain addresses. Add this computer's in its settings.",
    isAboutAccount: true,
  },
  {
    code: 'restricted-to-services',
    signs: /api key service blocked|requests to this api\b.*\bblocked/,
    sentence: 'This key is restricted to other services. Allow {service} in its settings.',
    isAboutAccount: true,
  },
  // Google calls such a key an account.
  { ...KEY_ENDED, signs: /\bservice account\b[^|]{0,60}\b(?:disabled|deleted)/ },
  {
    ...ACCOUNT_CLOSED,
    signs:
      /\b(?:account|user|consumer|project|organi[sz]ation|team|workspace|tenant)\b[^|]{0,60}\b(?:deactivated|suspended|closed|terminated|banned|disabled|locked|blocked|deleted)/,
  },
  {
    ...KEY_ENDED,
    signs:
      /\bconsumer invalid\b|\binvalid grant\b|\bproject\b[^|]{0,40}\barchived|\b(?:key|(?<!access )token)\b[^|]{0,40}\b(?:leaked|compromised|expired|revoked|disabled|deactivated|blocked|deleted|rotated|inactive)/,
  },
  {
    code: 'role',
    signs: /\bpermission '[^']+' denied|\biam permission denied/,
    sentence:
      'This account lacks a role, such as "Vertex AI User". Add it in the console of Google.',
    isAboutAccount: true,
  },
  {
    code: 'no-organization',
    signs: /\bmember of an organi[sz]ation|\bno organi[sz]ation\b/,
    sentence: 'This account belongs to no organization. Join or create one at {service}.',
    isAboutAccount: true,
  },
  {
    code: 'key_refused',
    signs: WRONG_KEY,
    statuses: [401],
    sentence: '{service} rejected this request. Check your key in Settings → API Providers.',
    keySentence: '{service} refused this key. Copy it again.',
    isAboutAccount: true,
  },
  { code: 'access_refused', statuses: [403], advice: OTHER_MODEL },
];

/** The service wasn't even asked. */
const KEY_MISSING: Refusal = {
  code: 'credential_missing',
  advice: 'Connect the provider in Settings → API Providers, then retry.',
};

/** A refusal that the service itself didn't write: that of its front for a VPN, or of a proxy on the way. */
const NETWORK_REFUSED: Refusal = {
  code: 'network_refused',
  sentence: '{service} refuses requests from this network.',
  advice: 'Try again without a VPN or proxy.',
};

/** The error for a service that names a longer time to wait than an order can. */
export const longLimit = (service: string, ms: number, cause: Failure) =>
  new Failure(`${service} takes no more orders from this account for ${timeInWords(ms)}.`, {
    statusCode: 429,
    code: LONG_LIMIT.code,
    cause,
  });

const LONG_LIMIT: Refusal = {
  code: 'long_limit',
  isWorded: true,
  advice: 'Retry then, or raise the limit in your {service} account.',
};

const timeInWords = (ms: number) =>
  ms < 5_400_000
    ? countWithNoun(Math.ceil(ms / 60_000), 'minute')
    : countWithNoun(Math.ceil(ms / 3_600_000), 'hour');

/** The error for an answer with the status 403 that isn't the service's own; else undefined. */
export const networkRefusal = (statusCode: number, answer: unknown) =>
  statusCode === 403 && !(typeof answer === 'object' && answer)
    ? new Failure('The network or its VPN was refused.', { statusCode, code: NETWORK_REFUSED.code })
    : undefined;

/** Of a service that has stopped waiting for the rest of an order. */
const UPLOAD_TOO_SLOW: Refusal = {
  code: 'upload_too_slow',
  statuses: [408],
  sentence: 'The upload to {service} took too long, so nothing was ordered.',
  advice: 'Use fewer or smaller references, or a faster connection, then retry.',
};

/** The refusals by the code under which an error tells them to other processes. */
const BY_CODE = new Map(
  [...REFUSALS, KEY_MISSING, NETWORK_REFUSED, LONG_LIMIT].map((refusal): [string, Refusal] => [
    refusal.code,
    refusal,
  ]),
);

/** The fields of an error that a service's answer has caused. */
interface Failed {
  message?: string;
  code?: unknown;
  statusCode?: number;
  httpStatus?: unknown;
  providerError?: unknown;
}

/** Whether the service's rules forbid the prompt, an input or the result. */
export const isAboutContent = (failure: Failed) =>
  [CONTENT_REFUSED, SOUND_REFUSED].includes(findRefusal(failure)?.code ?? '');

/** Whether the key or its account is the reason. */
export const isAboutAccount = (failure: Failed) => findRefusal(failure)?.isAboutAccount === true;

/** The reason of a service's failure; undefined when it is none of the known ones. */
export function findRefusal({ message, code, statusCode, httpStatus, providerError }: Failed) {
  const known = BY_CODE.get(textOf(code).toLowerCase());
  if (known) return known;
  const words = plainWordsOf([message, code, providerError]);
  const status = statusCode ?? Number(httpStatus);
  // OpenRouter answers with this status, too, when a model has taken too long.
  if (status === 408 && !words.includes('timed out')) return UPLOAD_TOO_SLOW;
  return (
    REFUSALS.find(({ signs }) => signs?.test(words)) ??
    REFUSALS.find(({ statuses }) => statuses?.includes(status))
  );
}
