/*
 * Creates accounts in the shared account file and ties signed tokens to them. A token carries the
 * account's uid, its use and the session number at the time of signing. ownerOf reverses this: it
 * reads the token, looks up the account afresh and compares the two, so disabling an account or
 * raising its session takes effect on tokens already issued. Passwords are stored only as salted
 * scrypt hashes.
 */
import { randomBytes, randomUUID, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';
import type { Account } from './account.ts';
import type { AccountFile } from './account-file.ts';
import { newOnboarding } from './onboarding.ts';
import {
  type Claims,
  hasExpired,
  nowInSeconds,
  readToken,
  signToken,
  TOKEN_LIFETIME_SECONDS,
} from './tokens.ts';

export type Accounts = ReturnType<typeof createAccounts>;
export type TokenFault = 'invalid' | 'expired' | 'disabled' | 'unknown';
/**
 * The optional undefined fault lets a check of fault tell the two shapes apart, so account can be
 * used after it.
 */
type TokenOwner = { account: Account; claims: Claims; fault?: undefined } | { fault: TokenFault };

/** Creates accounts, and issues and checks their tokens. */
export function createAccounts(file: AccountFile, ageAtSignUpMs = 0) {
  function sign(account: Account, use: Claims['use'], claims: Record<string, unknown> = {}) {
    // Spread after the caller's claims in the token, so these can't replace the uid, use or
    // session.
    const common = { sub: account.uid, use, session: account.session, iat: nowInSeconds() };
    // Refresh tokens get no end time, but raising the account's session still makes ownerOf reject
    // them.
    const lifetime = use === 'refresh' ? {} : { exp: common.iat + TOKEN_LIFETIME_SECONDS };
    return signToken({ ...claims, ...common, ...lifetime }, file.secret);
  }

  return {
    find: file.find,
    findByEmail: (email: string) => file.findByEmail(normalEmail(email)),
    edit: file.edit,

    /** Creates an account, or returns nothing when the e-mail address is taken. */
    async signUp(email: string, password?: string) {
      const address = normalEmail(email);
      const now = Date.now();
      const account: Account = {
        uid: randomBytes(14).toString('hex'),
        id: randomUUID(),
        email: address,
        displayName: password ? '' : address.slice(0, address.lastIndexOf('@')),
        ...(password ? { passwordHash: await hashPassword(password) } : {}),
        createdAt: now - ageAtSignUpMs,
        lastSignInAt: now,
        disabled: false,
        session: 1,
        onboarding: newOnboarding(),
        reservations: [],
        gatewayKeys: {},
      };
      // file.add checks the address under the lock, so of two simultaneous sign-ups with one
      // address only one succeeds.
      return file.add(account) ? account : undefined;
    },

    async passwordFits({ passwordHash = '' }: Account, password: string) {
      const [salt = '', hash = ''] = passwordHash.split(':');
      // An account made without a password has no hash, so no password fits it.
      if (!hash) return false;
      const given = Buffer.from((await hashPassword(password, salt)).split(':')[1] ?? '', 'hex');
      // Takes the same time wherever the hashes differ. It throws on unequal lengths, but hashes
      // made by hashPassword are all 32 bytes.
      return timingSafeEqual(given, Buffer.from(hash, 'hex'));
    },

    customToken: (account: Account) => sign(account, 'custom'),

    // A caller that renews a token can pass the earlier sign-in time to keep auth_time. An address
    // counts as verified only for accounts without a password.
    idToken: (account: Account, project: string, provider: string, signedInAt = nowInSeconds()) =>
      sign(account, 'id', {
        iss: `https://securetoken.google.com/${project}`,
        aud: project,
        user_id: account.uid,
        auth_time: signedInAt,
        email: account.email,
        email_verified: !account.passwordHash,
        ...(account.displayName ? { name: account.displayName } : {}),
        firebase: { identities: { email: [account.email] }, sign_in_provider: provider },
      }),

    refreshToken: (account: Account, provider: string) => sign(account, 'refresh', { provider }),

    ownerOf(token: string, use: Claims['use']): TokenOwner {
      const claims = readToken(token, use, file.secret);
      if (!claims) return { fault: 'invalid' };
      const account = file.find(claims.sub);
      if (!account) return { fault: 'unknown' };
      if (account.disabled) return { fault: 'disabled' };
      // A token signed in session 1 counts as expired once the account is at session 2, even
      // before its end time. The disabled check comes first, so a disabled account is reported as
      // such even with an old token.
      if (hasExpired(claims) || claims.session !== account.session) return { fault: 'expired' };
      return { account, claims };
    },
  };
}

/**
 * Wants exactly one @ with something on both sides and no spaces within. "a@b" passes, as no dot
 * is needed.
 */
export const isEmail = (text: string) => /^[^\s@]+@[^\s@]+$/.test(text.trim());
const normalEmail = (email: string) => email.trim().toLowerCase();

/**
 * scrypt has several signatures, and the type arguments pick the one without options.
 */
const derive = promisify<string, string, number, Buffer>(scrypt);
/**
 * A new password gets a random salt. Passing the stored salt repeats the same derivation, which is
 * how passwordFits compares. The result is 32 hex digits of salt, a colon and 64 of hash.
 */
const hashPassword = async (password: string, salt = randomBytes(16).toString('hex')) =>
  `${salt}:${(await derive(password, salt, 32)).toString('hex')}`;
