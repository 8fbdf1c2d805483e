/*
 * Finds out from a service's refusal what is wrong with a key or its account, and says so in a
 * sentence with the step that helps. `findAccountTrouble` brings the answer into plain lower-case
 * words and tries the patterns in their order; `describeAccountTrouble` then turns the trouble
 * into text with the name of the service. A new trouble needs a place in that order as well as a
 * sentence.
 */
import { CHECK_CLOCK } from '../failure-text.ts';
import { plainWordsOf } from './answer-words.ts';

/** What is the matter with a key or its account, whatever has been asked of the service. */
export type AccountTrouble =
  | 'clock'
  | 'credit'
  | 'billing'
  | 'restricted-to-website'
  | 'restricted-to-address'
  | 'restricted-to-services'
  | 'service-off'
  | 'account-closed'
  | 'region'
  | 'key-ended'
  | 'role'
  | 'no-organization'
  | 'scope'
  | 'wrong-key';

/**
 * Alternatives for use inside a group, with the words of lack before or after them.
 * "accountInsufficientFunds" becomes "account insufficient funds" and fits the first form; "credit
 * balance is too low" fits the second.
 */
const CREDIT = 'credits?|balance|funds|quota|points';
/**
 * Up to 40 characters may stand between one of these and the word that tells the fault: "key you
 * provided does not exist" fits, as does "credentials missing".
 */
const KEY = 'keys?|credentials?|tokens?|jwt|auth|authentication|signature';

/**
 * The words of each trouble as `plainWordsOf` writes them, from the most exact to the most general: the first
 * that fits holds.
 */
const WORDS: [AccountTrouble, RegExp][] = [
  ['clock', /\biat and exp\b|reasonable timeframe|\b(?:clock|system time)\b/],
  [
    'credit',
    new RegExp(
      [
        `\\b(?:insufficient|not enough|lacks?|no|any|out of|exhausted|low|zero|negative|more|add|buy|used all) (?:\\w+ ){0,3}(?:${CREDIT})\\b`,
        `\\b(?:${CREDIT})\\b[^|]{0,50}(?:insufficient|exhausted|depleted|used up|too low|not enough|empty|run out|ran out)`,
        `exceeded your (?:current )?quota|top(?:ping)? up|payment required|(?:spend(?:ing)?|hard) limit|balance must be|unpaid|past due`,
      ].join('|'),
    ),
  ],
  ['billing', /\bbilling\b|\bpayment method\b/],
  ['restricted-to-website', /referr?er|\b(?:android|ios) (?:client|app)/],
  [
    'restricted-to-address',
    /\bip\b[^|]{0,60}(?:restrict|block|not (?:authori[sz]ed|allowed|permitted|on|in)\b)|white ?list|allow ?list/,
  ],
  ['restricted-to-services', /api key service blocked|requests to this api\b.*\bblocked/],
  [
    'service-off',
    /\b(?:api(?! key)|service)\b[^|]*\b(?:disabled|not enabled|not been (?:used|enabled)|not activated)|access not configured/,
  ],
  [
    'account-closed',
    /\b(?:account|user|consumer|project|organi[sz]ation|team|workspace|tenant)\b[^|]{0,60}\b(?:deactivated|suspended|closed|terminated|banned|disabled|locked|blocked|deleted)/,
  ],
  [
    'key-ended',
    /\bconsumer invalid\b|\bproject\b[^|]{0,40}\barchived|\b(?:key|(?<!access )token)\b[^|]{0,40}\b(?:leaked|compromised|expired|revoked|disabled|deactivated|blocked|deleted|rotated|inactive)/,
  ],
  [
    'region',
    /\b(?:countr(?:y|ies)|region|territor(?:y|ies)|location|jurisdiction)\b[^|]*(?:\bnot\b|unsupported|restricted|denied|blocked)|(?:\bnot\b|unsupported|restricted|denied|blocked)[^|]*\b(?:country|region|territory|location|jurisdiction)\b/,
  ],
  ['key-ended', /\binvalid grant\b/],
  ['role', /\bpermission '[^']+' denied|\biam permission denied/],
  ['no-organization', /\bmember of an organi[sz]ation|\bno organi[sz]ation\b/],
  [
    'scope',
    /\bscopes?\b|insufficient permissions?|\bacls?\b|\brestricted (?:api )?key|key\b[^|]*\bnot (?:authori[sz]ed|allowed|permitted|have permission) to\b/,
  ],
  [
    'wrong-key',
    new RegExp(
      [
        `\\b(?:incorrect|invalid|wrong|unknown|malformed|bad|missing|no|unrecogni[sz]ed)\\b[^|]{0,40}\\b(?:${KEY})\\b`,
        `\\b(?:${KEY}|user)\\b[^|]{0,40}(?:invalid|incorrect|wrong|malformed|missing|\\bnot (?:valid|found|recogni[sz]ed|exist)|unknown)`,
        'no user found|unregistered|unauthori[sz]ed|unauthenticated|not (?:authenticated|logged in)|authentication (?:is )?(?:required|failed|error)',
      ].join('|'),
    ),
  ],
];

/** Finds out what a service's refusal says of the key and its account; undefined if nothing. */
export function findAccountTrouble(answer: unknown): AccountTrouble | undefined {
  // The texts of an answer are joined by " | ". Patterns with `[^|]` therefore stay within one
  // text and don't link a word of one field with a word of another. Since the words are
  // lower-case, a pattern with a capital letter would never fit.
  const words = plainWordsOf(answer);
  // The first fit wins, so a general pattern placed too early would hide the exact ones after it.
  // "API key is missing ACLs" fits both 'scope' and 'wrong-key' and is 'scope' because that stands
  // first. An answer without any text gives an empty string, which fits none.
  return WORDS.find(([, said]) => said.test(words))?.[0];
}

/** What people read: the trouble, and the one step that helps. A missing scope needs none. */
const SENTENCES: Record<Exclude<AccountTrouble, 'scope'>, (service: string) => string> = {
  // The sentence is shared with the other failure texts and names no service, since the remedy
  // lies on this computer.
  clock: () => CHECK_CLOCK,
  credit: (service) => `This account has no credit. Add some at ${service}.`,
  billing: (service) => `This key's project has no billing. Turn it on at ${service}.`,
  'restricted-to-website': () =>
    'This key only works on a website or in an app. Lift that restriction in its settings.',
  'restricted-to-address': () =>
    "This key only works from certain addresses. Add this computer's in its settings.",
  'restricted-to-services': (service) =>
    `This key is restricted to other services. Allow ${service} in its settings.`,
  'service-off': (service) =>
    `${service} is switched off in this key's project. Switch on its API there.`,
  'account-closed': (service) => `${service} has closed or locked this account. Ask its support.`,
  region: (service) => `${service} doesn't serve this country. If you use a VPN, turn it off.`,
  'key-ended': (service) => `${service} no longer takes this key. Make a new one.`,
  role: () =>
    'This account lacks a role, such as "Vertex AI User". Add it in the console of Google.',
  'no-organization': (service) =>
    `This account belongs to no organization. Join or create one at ${service}.`,
  'wrong-key': (service) => `${service} refused this key. Copy it again.`,
};

/**
 * Callers must expect undefined for 'scope'. The comparison also narrows the type, so the compiler
 * demands a sentence for each other trouble, including any added later.
 */
export const describeAccountTrouble = (trouble: AccountTrouble, service: string) =>
  trouble === 'scope' ? undefined : SENTENCES[trouble](service);
