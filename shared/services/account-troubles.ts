import { CHECK_CLOCK } from '../failure-text.ts';
import { isObject } from '../fields.ts';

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

const CREDIT = 'credits?|balance|funds|quota|points';
const KEY = 'keys?|credentials?|tokens?|jwt|auth|authentication|signature';

/**
 * The words of each trouble, from the most exact to the most general: the first that fits holds. The
 * texts are in lower case, and codes are split into their words.
 */
const WORDS: [AccountTrouble, RegExp][] = [
  ['clock', /\biat and exp\b|reasonable timeframe|\b(?:clock|system time)\b/],
  [
    'credit',
    new RegExp(
      [
        `\\b(?:insufficient|not enough|isn't enough|lacks?|no|any|out of|exhausted|low|zero|negative|more|add|buy|used all) (?:\\w+ ){0,3}(?:${CREDIT})\\b`,
        `\\b(?:${CREDIT})\\b[^.]{0,50}(?:insufficient|exhausted|depleted|used up|too low|not enough|isn't enough|empty|run out|ran out)`,
        `exceeded your (?:current )?quota|top(?:ping)? up|payment required|(?:spend(?:ing)?|hard) limit|balance must be|unpaid|past due`,
      ].join('|'),
    ),
  ],
  ['billing', /\bbilling\b|\bpayment method\b/],
  ['restricted-to-website', /referr?er|\b(?:android|ios) (?:client|app)/],
  [
    'restricted-to-address',
    /\bip(?: address(?:es)?)?\b[^.]*(?:restrict|block|not |n't )|white ?list|allow ?list/,
  ],
  ['restricted-to-services', /api key service blocked|requests to this api\b.*\bblocked/],
  [
    'service-off',
    /\b(?:api(?! key)|service)\b[^.]*\b(?:disabled|not enabled|not been (?:used|enabled)|not activated)|access not configured/,
  ],
  [
    'account-closed',
    /\b(?:account|user|consumer|project|organi[sz]ation|team|workspace|tenant)\b[^.]{0,60}\b(?:deactivated|suspended|closed|terminated|banned|disabled|locked|blocked|deleted)/,
  ],
  [
    'key-ended',
    /\b(?:key|token)\b[^.]{0,40}\b(?:leaked|compromised|expired|revoked|disabled|deactivated|blocked|deleted|rotated|inactive)/,
  ],
  [
    'region',
    /\b(?:countr(?:y|ies)|region|territor(?:y|ies)|location|jurisdiction)\b[^.]*(?:\bnot\b|n't|unsupported|restricted|denied|blocked)|(?:\bnot\b|n't|unsupported|restricted|denied|blocked)[^.]*\b(?:country|region|territory|location|jurisdiction)\b/,
  ],
  ['key-ended', /\binvalid grant\b/],
  ['role', /\bpermission '[^']+' denied|\biam permission denied/],
  ['no-organization', /\bmember of an organi[sz]ation|\bno organi[sz]ation\b/],
  [
    'scope',
    /\bscopes?\b|insufficient permissions?|\bacls?\b|\brestricted (?:api )?key|key\b[^.]*\bnot (?:authori[sz]ed|allowed|permitted|have permission) to\b/,
  ],
  [
    'wrong-key',
    new RegExp(
      [
        `\\b(?:incorrect|invalid|wrong|unknown|malformed|bad|missing|no|unrecogni[sz]ed)\\b[^.]{0,40}\\b(?:${KEY})\\b`,
        `\\b(?:${KEY}|user)\\b[^.]{0,40}(?:invalid|incorrect|wrong|malformed|\\bnot (?:valid|found|recogni[sz]ed|exist)|n't (?:valid|exist|found)|unknown)`,
        'no user found|unauthori[sz]ed|unauthenticated|not (?:authenticated|logged in)|authentication (?:is )?(?:required|failed|error)',
      ].join('|'),
    ),
  ],
];

/** Finds out what a service's refusal says of the key and its account; undefined if nothing. */
export function findAccountTrouble(answer: unknown): AccountTrouble | undefined {
  const words = listTexts(answer).map(toWords).join('. ');
  return WORDS.find(([, said]) => said.test(words))?.[0];
}

/** What people read: the trouble, and the one step that helps. A missing scope needs none. */
const SENTENCES: Record<Exclude<AccountTrouble, 'scope'>, (service: string) => string> = {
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

export const describeAccountTrouble = (trouble: AccountTrouble, service: string) =>
  trouble === 'scope' ? undefined : SENTENCES[trouble](service);

const links = /https?:\/\/\S+/g;

/** The text in lower case, without links. A code such as "API_KEY_INVALID" becomes separate words. */
const toWords = (text: string) =>
  text
    .replace(links, '')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replace(/[_-]+|\s+/g, ' ')
    .replaceAll('’', "'")
    .toLowerCase();

const DEEPEST = 6;

/** All texts of an answer. Services put the reason into different fields, some into several. */
function listTexts(answer: unknown, depth = 0): string[] {
  if (typeof answer === 'string') return [answer];
  if (depth === DEEPEST || (!isObject(answer) && !Array.isArray(answer))) return [];
  return Object.entries(answer).flatMap(([name, value]) =>
    name === '@type' ? [] : listTexts(value, depth + 1),
  );
}
