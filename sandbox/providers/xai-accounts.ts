/*
 * Plays an OAuth sign-in with an authorization code and a proof key, and reports an account's
 * usage. `showPage` and `answerPage` send the browser back with a code, `giveTokens` trades it for
 * an access token and a refresh token, and the access token then opens the usage. Codes and tokens
 * are tied in memory to the e-mail address typed on the page, so a restart forgets them. The
 * returned object holds the routes, the settings that lead to them and a test for credentials.
 */
import { hash, randomUUID } from 'node:crypto';
import { Answer, type Area, type Call, Refusal } from '../http/call.ts';
import { addressOf } from './studio.ts';

interface Code {
  challenge: string;
  redirectUri: string;
  email: string;
}

/**
 * The application gets this id through `settings`, and both `readRedirect` and `giveTokens`
 * compare against it.
 */
const CLIENT_ID = '00000000-0000-4000-8000-000000000000';
const TOKEN_SECONDS = 3600;

/**
 * A stand-in for xAI's accounts: a sign-in page that accepts any address, the exchange of its code
 * for tokens, and the account's usage. Tokens begin with "account-"; every other credential is an
 * API key.
 */
export function openXaiAccounts() {
  const codes = new Map<string, Code>();
  /** The e-mail address that belongs to each refresh token and access token. */
  const refreshTokens = new Map<string, string>();
  const accessTokens = new Map<string, string>();

  function showPage(call: Call) {
    readRedirect(call);
    // The form has no action, so it posts to the page's own address with the query intact, and
    // `answerPage` finds the redirect address, state and challenge there again.
    return page(`
<h1>Sign in to xAI</h1>
<p>Morlavex wants to make pictures and videos with your account. Any address works.</p>
<form method="post">
  <input name="email" type="email" required autofocus aria-label="Email" value="you@example.com">
  <button name="answer" value="allow" data-testid="sandbox-allow">Allow</button>
  <button name="answer" value="deny" formnovalidate data-testid="sandbox-deny">Deny</button>
</form>`);
  }

  async function answerPage(call: Call) {
    const target = readRedirect(call);
    const form = await call.urlEncoded();
    // The state goes back with a refusal as well as with a code, so the client can match either to
    // its request.
    target.searchParams.set('state', call.query.get('state') ?? '');
    if (form.get('answer') === 'deny') {
      target.searchParams.set('error', 'access_denied');
      target.searchParams.set('error_description', 'The sign-in was refused');
    } else {
      const code = randomUUID();
      codes.set(code, {
        challenge: call.query.get('code_challenge') ?? '',
        redirectUri: call.query.get('redirect_uri') ?? '',
        email: form.get('email') ?? '',
      });
      target.searchParams.set('code', code);
    }
    return new Answer('', { Location: target.href }, 303);
  }

  async function giveTokens(call: Call) {
    const form = await call.urlEncoded();
    const field = (name: string) => form.get(name) ?? '';
    call.notes.grant = field('grant_type');
    if (field('client_id') !== CLIENT_ID) throw new Refusal(401, 'Unknown client');
    if (field('grant_type') === 'refresh_token') {
      // A refresh gives a new access token but no new refresh token, so the client goes on using
      // the one it has.
      const email = refreshTokens.get(field('refresh_token'));
      if (!email) throw new Refusal(400, `Unknown refresh token ${field('refresh_token')}`);
      return answerWith(email);
    }
    const code = codes.get(field('code'));
    // Removed before the checks, so a code can be tried once, even if the exchange then fails.
    codes.delete(field('code'));
    const challenge = hash('sha256', field('code_verifier'), 'base64url');
    // An unknown code fails the first comparison, as undefined differs from any hash, so
    // `code.redirectUri` is not read for it.
    if (code?.challenge !== challenge || code.redirectUri !== field('redirect_uri')) {
      throw new Refusal(400, `The code ${field('code')} is not valid`);
    }
    const refreshToken = `refresh-${randomUUID()}`;
    refreshTokens.set(refreshToken, code.email);
    return { ...answerWith(code.email), refresh_token: refreshToken };
  }

  function answerWith(email: string) {
    const token = `account-${randomUUID()}`;
    accessTokens.set(token, email);
    const claims = { sub: `user-${email}`, email };
    // The header names no signing algorithm, so the third part is empty and the token ends with a
    // period.
    const idToken = [{ alg: 'none' }, claims]
      .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
      .join('.');
    return { access_token: token, id_token: `${idToken}.`, expires_in: TOKEN_SECONDS };
  }

  const areas: Area[] = [
    {
      routes: {
        'GET /xai/auth/.well-known/openid-configuration': (call) => ({
          authorization_endpoint: addressOf(call, '/xai/auth/authorize'),
          token_endpoint: addressOf(call, '/xai/auth/token'),
        }),
        'GET /xai/auth/authorize': showPage,
        'POST /xai/auth/authorize': answerPage,
        'POST /xai/auth/token': giveTokens,
      },
      wordRefusal: ({ message, fields }) => ({
        error: 'invalid_request',
        error_description: message,
        ...fields,
      }),
    },
    {
      routes: {
        'GET /xai/billing/v1/billing': (call) => {
          const email = accessTokens.get(call.bearer);
          // The header must carry the same name that the ID token gave as `sub`.
          if (!email || call.header('x-userid') !== `user-${email}`) {
            throw new Refusal(401, 'Unknown account');
          }
          const end = new Date(Date.now() + 3 * 24 * 3600_000).toISOString();
          return {
            config: {
              creditUsagePercent: 12.5,
              currentPeriod: { end },
              subscriptionTierDisplay: 'SuperGrok (sandbox)',
            },
          };
        },
      },
    },
  ];

  return {
    areas,
    settings: {
      MORLAVEX_XAI_ISSUER_URL: '/xai/auth',
      MORLAVEX_XAI_BILLING_URL: '/xai/billing',
      MORLAVEX_XAI_CLIENT_ID: CLIENT_ID,
      MORLAVEX_XAI_CALLBACK_PORT: '0',
    },
    // An empty credential and an unknown 'account-x' are refused; 'key-1' passes, as it lacks the
    // prefix and counts as an API key.
    refuses: (credential: string) =>
      !credential || (credential.startsWith('account-') && !accessTokens.has(credential)),
  };
}

/** The address to return to after the sign-in, which must be on this computer. */
function readRedirect(call: Call) {
  const redirect = call.query.get('redirect_uri') ?? '';
  // `canParse` comes first because `new URL` throws on text that is no address. The last colon
  // demands a port: 5000 passes, but with no port, or with HTTP's default 80, the origin has no
  // such colon and is refused.
  const isOurs = URL.canParse(redirect) && new URL(redirect).origin.startsWith('http://127.0.0.1:');
  if (isOurs && call.query.get('client_id') === CLIENT_ID) return new URL(redirect);
  throw new Refusal(400, 'Unknown client or redirect address');
}

const page = (content: string) =>
  new Answer(
    `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>xAI sign-in (sandbox)</title>
<style>
:root { color-scheme: dark; font: 14px/1.5 system-ui, sans-serif; }
body { max-width: 360px; margin: 20vh auto; padding: 0 24px; }
input, button { box-sizing: border-box; width: 100%; margin-top: 12px; padding: 10px; font: inherit; }
</style>
<body>${content}</body>
</html>`,
    { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' },
  );
