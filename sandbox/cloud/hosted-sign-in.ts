/*
 * Answers the Identity Toolkit and Secure Token requests of a Firebase Auth client out of the
 * shared `Accounts` object. The sign-up, password and custom-token routes check their input first
 * and then meet in the inner `signIn`, which stamps the sign-in time and issues the tokens.
 * `lookup` and `refresh` start from a token instead and resolve it through `accounts.ownerOf`.
 * Failures are thrown as a 400 `Refusal`, whose message `wordRefusal` wraps in the error shape
 * that the client parses.
 */
import { type Area, type Call, type Fields, Refusal } from '../http/call.ts';
import type { Account } from './account.ts';
import { type Accounts, isEmail, type TokenFault } from './accounts.ts';
import { TOKEN_LIFETIME_SECONDS } from './tokens.ts';

export const PROJECT_ID = 'morlavex-sandbox';
const IDENTITY = '/identitytoolkit.googleapis.com/v1/accounts';
const SHORTEST_PASSWORD = 6;

/**
 * `Record` makes a new `TokenFault` a type error until it has a word here.
 */
const TOKEN_FAULTS: Record<TokenFault, string> = {
  invalid: 'INVALID_ID_TOKEN',
  unknown: 'USER_NOT_FOUND',
  disabled: 'USER_DISABLED',
  expired: 'TOKEN_EXPIRED',
};

/** A stand-in for the hosted sign-in, with the requests that `@firebase/auth` sends for us. */
export function hostedSignIn(accounts: Accounts): Area {
  // Checks no password or token itself, so callers must have established who is signing in.
  function signIn(account: Account, provider: string) {
    if (account.disabled) throw refuse('USER_DISABLED');
    accounts.edit(account.uid, (stored) => {
      stored.lastSignInAt = Date.now();
    });
    return {
      localId: account.uid,
      email: account.email,
      idToken: accounts.idToken(account, PROJECT_ID, provider),
      refreshToken: accounts.refreshToken(account, provider),
      expiresIn: String(TOKEN_LIFETIME_SECONDS),
    };
  }

  async function signUp(call: Call) {
    const { email, password } = await credentials(call);
    // This is how the client asks for an anonymous account. The check must precede
    // `requireCredentials`, which would answer `MISSING_EMAIL`.
    if (!email && !password) throw refuse('ADMIN_ONLY_OPERATION');
    requireCredentials(email, password);
    // The client reads the code before ` : ` and takes the rest as explanation.
    if (password.length < SHORTEST_PASSWORD) {
      throw refuse('WEAK_PASSWORD : Password should be at least 6 characters');
    }
    const account = await accounts.signUp(email, password);
    if (!account) throw refuse('EMAIL_EXISTS');
    return signIn(account, 'password');
  }

  async function signInWithPassword(call: Call) {
    const { email, password } = await credentials(call);
    requireCredentials(email, password);
    const account = accounts.findByEmail(email);
    // Both cases share one answer, so it does not reveal whether an address has an account.
    // `USER_DISABLED` comes later, from `signIn`, and so needs the right password.
    if (!account || !(await accounts.passwordFits(account, password))) {
      throw refuse('INVALID_LOGIN_CREDENTIALS');
    }
    return { ...signIn(account, 'password'), registered: true };
  }

  async function signInWithCustomToken(call: Call) {
    const { token } = await call.json();
    if (!token) throw refuse('MISSING_CUSTOM_TOKEN');
    const owner = accounts.ownerOf(String(token), 'custom');
    if (owner.fault === 'disabled') throw refuse('USER_DISABLED');
    if (owner.fault) throw refuse('INVALID_CUSTOM_TOKEN');
    return { ...signIn(owner.account, 'custom'), isNewUser: false };
  }

  async function lookup(call: Call) {
    const { idToken } = await call.json();
    const owner = accounts.ownerOf(String(idToken ?? ''), 'id');
    if (owner.fault) throw refuse(TOKEN_FAULTS[owner.fault]);
    return { users: [describe(owner.account)] };
  }

  async function refresh(call: Call) {
    // Unlike the other routes, this one receives a form and answers in snake case.
    const form = await call.urlEncoded();
    if (form.get('grant_type') !== 'refresh_token') throw refuse('INVALID_GRANT_TYPE');
    const token = form.get('refresh_token');
    if (!token) throw refuse('MISSING_REFRESH_TOKEN');
    const owner = accounts.ownerOf(token, 'refresh');
    if (owner.fault === 'invalid') throw refuse('INVALID_REFRESH_TOKEN');
    if (owner.fault) throw refuse(TOKEN_FAULTS[owner.fault]);
    const { account, claims } = owner;
    // Provider and `iat` come from the refresh token, which is handed back unchanged, so repeated
    // renewals keep passing on the same values.
    const idToken = accounts.idToken(account, PROJECT_ID, String(claims.provider), claims.iat);
    return {
      access_token: idToken,
      id_token: idToken,
      refresh_token: token,
      expires_in: String(TOKEN_LIFETIME_SECONDS),
      token_type: 'Bearer',
      user_id: account.uid,
      project_id: PROJECT_ID,
    };
  }

  return {
    routes: {
      [`POST ${IDENTITY}:signUp`]: signUp,
      [`POST ${IDENTITY}:signInWithPassword`]: signInWithPassword,
      [`POST ${IDENTITY}:signInWithCustomToken`]: signInWithCustomToken,
      [`POST ${IDENTITY}:lookup`]: lookup,
      'POST /securetoken.googleapis.com/v1/token': refresh,
    },
    wordRefusal: ({ status, message }) => ({ error: { code: status, message } }),
  };
}

const refuse = (message: string) => new Refusal(400, message);

/**
 * Missing fields become empty strings, which the callers' `!` checks catch.
 */
async function credentials(call: Call) {
  const body: Fields = await call.json();
  return { email: String(body.email ?? ''), password: String(body.password ?? '') };
}

/**
 * The order decides which fault is named when several apply.
 */
function requireCredentials(email: string, password: string) {
  if (!email) throw refuse('MISSING_EMAIL');
  if (!isEmail(email)) throw refuse('INVALID_EMAIL');
  if (!password) throw refuse('MISSING_PASSWORD');
}

/**
 * An account without a password hash is presented as a Google account with a verified address. The
 * stored hash itself is never sent; a fixed text only shows that there is one.
 */
function describe(account: Account) {
  const provider = {
    providerId: account.passwordHash ? 'password' : 'google.com',
    rawId: account.passwordHash ? account.email : account.uid,
    email: account.email,
    displayName: account.displayName,
  };
  return {
    localId: account.uid,
    email: account.email,
    emailVerified: !account.passwordHash,
    displayName: account.displayName,
    ...(account.passwordHash ? { passwordHash: 'UkVEQUNURUQ=' } : {}),
    providerUserInfo: [provider],
    createdAt: String(account.createdAt),
    lastLoginAt: String(account.lastSignInAt),
  };
}
