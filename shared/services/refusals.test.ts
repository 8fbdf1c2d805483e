/*
 * Runs sample answers of services through `findRefusal` and compares the code of the refusal
 * found; rows that name a delay go through `delayIn` as well. The table holds one answer per row,
 * given by its HTTP status and body, so a new wording can be covered by adding a row. Many rows
 * carry the signs of more than one reason, and so they also pin the order of the list in
 * `refusals.ts`: moving an entry there can change the code that a row gets. Two separate tests
 * cover the time taken for a very long message and a limit given as a moment instead of a
 * duration.
 */
import { expect, test } from 'vitest';
import { delayIn } from './answer-words.ts';
import { findRefusal } from './refusals.ts';
import { shortReason } from './short-reason.ts';

/**
 * The extra fields land beside `message` inside `error`, not at the top of the answer: `told('', {
 * code: 'INSUFFICIENT_FUNDS' })` gives `{ error: { message: '', code: 'INSUFFICIENT_FUNDS' } }`.
 * Rows that need another shape write it out themselves.
 */
const told = (message: string, fields: object = {}) => ({ error: { message, ...fields } });

/** Answers in other words than those that services are known to use: the reason has to be found all the same. */
test.each<[code: string | undefined, status: number, answer: unknown, delayMs?: number]>([
  ['credit_missing', 400, told('Your credit balance is too low to access this API.')],
  ['credit_missing', 429, told('', { code: 'INSUFFICIENT_FUNDS' })],
  ['credit_missing', 403, { detail: 'Account has run out of credits' }],
  ['credit_missing', 200, { code: 501, msg: '账户余额不足，请充值' }],
  ['credit_missing', 402, told('Zahlung erforderlich')],
  ['credit_missing', 400, { errors: [{ code: 'insufficientCredits', message: 'Not possible' }] }],
  ['credit_missing', 400, { errors: [{ code: 'accountInsufficientFunds' }] }],
  ['credit_missing', 403, told('Please top up your wallet')],
  ['credit_missing', 429, told('Limit reached', { type: 'billing_hard_limit_reached' })],
  ['credit_missing', 403, { detail: 'User is locked. Reason: Payment failed.' }],
  ['budget_reached', 429, told('Your project has exceeded its monthly spending cap.')],
  ['budget_reached', 403, told('Blocked by your guardrail: monthly budget exceeded')],
  ['organization_policy', 403, told("Request is prohibited by organization's policy.")],
  ['billing_missing', 429, told('Quota exceeded for images, limit: 0, please retry in 3s')],
  ['billing_missing', 400, told('Your account is not active', { code: 'billing_not_active' })],
  ['billing_missing', 403, { reason: 'BILLING_DISABLED' }],
  ['content_refused', 400, told('This request violates our usage policies.')],
  ['content_refused', 422, { detail: [{ msg: 'No', type: 'nsfw_content_detected' }] }],
  ['content_refused', 400, told('Die Anfrage wurde abgelehnt', { code: 'content_filter' })],
  ['content_refused', 200, { code: 400, msg: '提示词包含敏感内容' }],
  ['content_refused', 200, { candidates: [{ finishReason: 'IMAGE_SAFETY' }] }],
  ['content_refused', 400, told('The image may depict a real person or a minor.')],
  ['content_refused', 403, { error: 'Your prompt was blocked because it is harmful' }],
  ['content_refused', 500, { msg: 'The image contains a real human face' }],
  ['sound_refused', 500, { msg: 'PUBLIC_ERROR_AUDIO_FILTERED' }],
  ['sound_refused', 422, { detail: [{ msg: 'The generated audio was flagged', type: 'x' }] }],
  ['rate_limited', 429, told('Langsamer, bitte. Versuchen Sie es in 20 Sekunden wieder.'), 20_000],
  ['rate_limited', 429, told('Rate limit reached. Please try again in 1m30s.'), 90_000],
  ['rate_limited', 429, { message: 'Slow down', retry_after: 7 }, 7000],
  ['rate_limited', 429, { message: 'Slow down', retryAfterMs: 250 }, 250],
  ['rate_limited', 429, told('Limit 200 requests per day (RPD). Try again in 7m12s.'), 432_000],
  ['rate_limited', 400, told('Maximum number of concurrent tasks exceeded')],
  ['rate_limited', 200, { code: 430, msg: '请求过于频繁，请在5秒后重试' }, 5000],
  ['day_limit_reached', 429, told('You have reached your daily quota of 50 images.')],
  ['day_limit_reached', 429, { quotaId: 'InputTokensPerModelPerDay', retryDelay: '12s' }],
  ['budget_reached', 429, told('Your team has reached its monthly spending limit')],
  ['key_limit_reached', 403, told('This API key has reached its monthly spending limit')],
  ['key_limit_reached', 403, told('Weekly limit exceeded for this key')],
  ['input_refused', 422, { detail: 'Failed to load the image' }],
  ['input_refused', 422, told('Could not detect a face in the image')],
  ['input_refused', 400, told('The provided image is not valid')],
  ['input_refused', 500, told('The input image could not be fetched')],
  ['input_refused', 400, told("Unsupported mimetype. Supported file formats are 'image/png'")],
  ['settings_refused', 400, told("Unsupported use of 'safety' parameter.")],
  ['settings_refused', 422, { detail: 'Safety tolerance should be less than 6' }],
  ['settings_refused', 400, told('Invalid image size')],
  [
    'settings_refused',
    400,
    told('Unsupported output video duration, supported durations are 4, 6'),
  ],
  [undefined, 400, told('Gemini could not generate an image')],
  [undefined, 400, told('The image could not be generated')],
  ['prompt_too_long', 422, told('The prompt has more than 2500 characters')],
  ['key_refused', 400, told('The provided API key is invalid')],
  ['key_refused', 401, told('Nope')],
  ['key_refused', 400, told('The API key you provided does not exist')],
  ['key_refused', 400, { reason: 'CREDENTIALS_MISSING' }],
  ['key_refused', 403, told("Method doesn't allow unregistered callers")],
  ['key-ended', 400, told('The API key xai-...11 was disabled by its owner')],
  ['key-ended', 400, told('Your token was compromised')],
  ['key-ended', 403, { reason: 'CONSUMER_INVALID' }],
  ['key-ended', 403, told('The project you are requesting has been archived')],
  ['key_restricted', 403, told('API key is missing ACLs required to perform this request')],
  ['key_restricted', 403, told('This API key is not authorized to list models')],
  ['api_switched_off', 403, told('The Gemini API is not enabled for this project')],
  ['restricted-to-services', 403, told('Requests to this API method List are blocked.')],
  ['restricted-to-address', 403, told('The IP address of this call is not allowed by the key')],
  ['restricted-to-address', 403, { code: 'ip_not_authorized', message: 'Not from here' }],
  ['restricted-to-address', 403, told('The IP is not in the whitelist')],
  ['account-closed', 403, told('Your organization has been disabled.')],
  ['account-closed', 403, told('This team was suspended because of a violation')],
  ['account-closed', 403, told('Your account was suspended for violating our usage policy')],
  ['not_served_here', 403, told("This service isn't available in your country")],
  ['not_served_here', 403, told('Access from your region is restricted')],
  ['model_unavailable', 400, told('The model `x` has been deprecated')],
  ['model_unavailable', 404, told('Unbekannt')],
  ['too_large', 413, 'Payload Too Large'],
  ['too_large', 400, told('Too many images: 15')],
  ['too_large', 400, told('The image exceeds 20MiB')],
  ['upload_too_slow', 408, 'Request Timeout'],
  ['service_unavailable', 408, told('Request timed out')],
  ['service_unavailable', 500, told('The content moderation service is unavailable')],
  ['service_unavailable', 529, told('Overloaded', { type: 'overloaded_error' })],
  ['service_unavailable', 200, { code: 455, msg: 'Under maintenance' }],
  [undefined, 400, told('Etwas stimmt nicht')],
  // The order itself, which an answer may repeat, says nothing of the reason.
  [undefined, 422, { detail: [{ msg: 'Odd', input: { prompt: 'No credits, sexual violence' } }] }],
  [undefined, 400, { raw: '{"error":"Odd","input":{"prompt":"No credits, sexual violence"}}' }],
  [undefined, 400, told("The prompt 'It isn't sexual, no credits' is odd")],
])('%s: %i %j', (code, status, providerError, delayMs = 0) => {
  // Just the status and the body are passed, so the words decide first and the status is the
  // fallback. "Zahlung erforderlich" matches no sign and gets `credit_missing` from 402. "Quota
  // exceeded for images, limit: 0, please retry in 3s" has signs of both `billing_missing` and
  // `rate_limited`, and the former stands earlier in the list. No refusal lists 200, 400 or 422 as
  // a status, so there the words alone count, and a row with undefined expects that nothing is
  // found.
  expect(findRefusal({ statusCode: status, providerError })?.code).toBe(code);
  // A row without a fourth value gets 0 and skips this check, so it says nothing about the delay
  // that would be read, even if its answer names one, such as '12s'. Units matter here: "1m30s" is
  // 60,000 + 30,000 = 90,000 ms, `retry_after: 7` counts seconds, and `retryAfterMs: 250` is
  // milliseconds already.
  if (delayMs) expect(delayIn(providerError)).toBe(delayMs);
});

test('an answer of nothing but quotation marks is read at once', () => {
  // Two marks repeated 150,000 times make 300,000 characters, in which any mark might open or
  // close a quotation. A pattern that tried each opening against each later mark would need some
  // 45 billion steps.
  const message = `'"`.repeat(150_000);
  const begun = performance.now();
  // Without a status, the lookup by status compares with NaN, which no refusal lists, so the
  // result rests on the words alone. The message is given twice, as it is when an error repeats
  // the service's answer.
  expect(findRefusal({ message, providerError: { message } })).toBeUndefined();
  // No full stop followed by a space occurs, so the text counts as one first sentence, which
  // `shortReason` keeps whatever its length. The pattern requires at least one mark to remain, not
  // all of them.
  expect(shortReason(message)).toMatch(/^['"]+$/);
  // Both calls are synchronous, so the time can be checked only once they have returned. The bound
  // is wide enough for a slow computer, yet far below what quadratic work on this text would take.
  expect(performance.now() - begun).toBeLessThan(5000);
});

test('a limit may name the moment at which it ends', () => {
  // The value is a moment in milliseconds since the epoch, written as text as headers are, so
  // `delayIn` has to subtract the present time from it.
  const headers = { 'X-RateLimit-Reset': `${Date.now() + 60_000}` };
  // A precision of -3 accepts a difference below 500 ms, since the clock moves on between the two
  // readings: 59,990 passes, while 59,400 would fail.
  expect(delayIn({ error: { metadata: { headers } } })).toBeCloseTo(60_000, -3);
});
