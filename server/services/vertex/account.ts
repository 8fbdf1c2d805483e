/*
 * Turns the JSON of a Google service account into an access token. `parseCredentials` checks the
 * JSON and picks out three fields, and `signIn` signs a statement with the private key and trades
 * it for the token. No token is kept here, so each call of `signIn` makes a new exchange. An
 * account that can't be read or can't sign is reported as a broken key, with a fixed message.
 */
import { createSign } from 'node:crypto';
import { Failure } from '../../../shared/failure.ts';
import { asObject, fieldsOf, textOf } from '../../../shared/fields.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { askGoogle } from '../gemini/google-api.ts';

const GOOGLE_SIGN_IN = 'https://oauth2.googleapis.com/token';
const SCOPE = 'https://www.googleapis.com/auth/cloud-platform';
const SECONDS = 3600;
const LONGEST_SIGN_IN_MS = 30_000;
const BROKEN_ACCOUNT = { statusCode: 400, isBrokenKey: true };
const UNREADABLE = 'Google Vertex credentials must be valid service-account JSON.';

type ServiceAccount = ReturnType<typeof parseCredentials>;

/**
 * Reads a service account's JSON. The errors must never contain the text, as those of `JSON.parse`
 * do.
 */
export function parseCredentials(serviceAccountJson: string) {
  const fields = asObject(parseJson(serviceAccountJson));
  if (!fields) throw new Failure(UNREADABLE, BROKEN_ACCOUNT);
  const projectId = textOf(fields.project_id);
  const email = textOf(fields.client_email);
  const privateKey = textOf(fields.private_key);
  if (projectId && email && privateKey) return { projectId, email, privateKey };
  throw new Failure(
    'Google Vertex credentials require project_id, client_email, and private_key.',
    BROKEN_ACCOUNT,
  );
}

/**
 * Exchanges the service account for a token that is valid for an hour. The private key is only used
 * to sign, and is never sent. The addresses in the account's file are ignored.
 */
export async function signIn(account: ServiceAccount) {
  // The environment variable changes only where the request goes. The signed `aud` claim still
  // names Google's own address.
  const address = process.env.MORLAVEX_VERTEX_API_URL
    ? `${process.env.MORLAVEX_VERTEX_API_URL}/token`
    : GOOGLE_SIGN_IN;
  const assertion = signAssertion(account);
  const grant = { grant_type: 'urn:ietf:params:oauth:grant-type:jwt-bearer', assertion };
  // Redirects are not to be followed, since that could pass the signed assertion on to another
  // address.
  const answer = await askGoogle(address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams(grant).toString(),
    redirect: 'manual',
    signal: AbortSignal.timeout(LONGEST_SIGN_IN_MS),
    failure: 'Google refused the service account',
  }).catch((error: Failure) => {
    const { httpStatus, providerError } = error;
    // Without an HTTP status there is no answer from Google to explain, so the error goes on
    // unchanged.
    if (!httpStatus) throw error;
    const { error: code, error_description } = fieldsOf(providerError);
    // Google's description could quote the assertion, which stays usable until it expires. It is
    // cut out before the text enters the message and `providerError`.
    const reason = textOf(error_description).replaceAll(assertion, '[redacted]');
    const message = `Google refused the service account: ${reason || `HTTP ${httpStatus}`}`;
    throw new Failure(message, {
      statusCode: Number(httpStatus),
      providerError: (code || reason) && { code, message: reason },
    });
  });
  const token = textOf(answer.access_token);
  if (token) return token;
  throw new Failure('Google did not let the service account in.', { statusCode: 502 });
}

/**
 * Builds a JWT: the header and the claims, each encoded as base64url and joined by a dot, followed
 * by the signature over exactly that text. Times are in whole seconds, so a statement issued at
 * 1000 expires at 4600.
 */
function signAssertion({ email, privateKey }: ServiceAccount) {
  const now = Math.floor(Date.now() / 1000);
  const claims = { iss: email, scope: SCOPE, aud: GOOGLE_SIGN_IN, iat: now, exp: now + SECONDS };
  const content = [{ alg: 'RS256', typ: 'JWT' }, claims]
    .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.');
  // `sign` throws when it can't use the key. That error is dropped for a fixed text, so no detail
  // about the key reaches the message.
  try {
    const signature = createSign('RSA-SHA256').update(content).sign(privateKey, 'base64url');
    return `${content}.${signature}`;
  } catch {
    throw new Failure(
      'The private key of the Google Vertex service account is damaged.',
      BROKEN_ACCOUNT,
    );
  }
}
