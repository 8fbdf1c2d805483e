import { deleteApp, type FirebaseApp, getApps, initializeApp } from '@firebase/app';
import {
  browserLocalPersistence,
  connectAuthEmulator,
  createUserWithEmailAndPassword,
  initializeAuth,
  inMemoryPersistence,
  onAuthStateChanged,
  type Persistence,
  setPersistence,
  signInWithCustomToken,
  signInWithEmailAndPassword,
  signOut,
  type User,
} from '@firebase/auth';
import type { SignInSettings } from '../../shared/page-bridge.ts';
import { surviveBadAnswers } from './patient-sign-in.ts';

export type SignInUser = Pick<User, 'uid' | 'email' | 'displayName' | 'photoURL'> & {
  readonly metadata: { readonly creationTime?: string };
};

/** The functions of the hosted sign-in service that the session uses. */
export interface HostedSignIn {
  readonly currentUser: SignInUser | null;
  onUserChange(listener: (user: SignInUser | null) => void): void;
  /** Keeps the user signed in after a restart. */
  persist(): Promise<void>;
  /** Resolves as soon as it is known whether somebody is signed in. */
  settled(): Promise<void>;
  enterWithEmail(email: string, password: string): Promise<SignInUser>;
  createAccount(email: string, password: string): Promise<SignInUser>;
  enterWithToken(customToken: string): Promise<SignInUser>;
  /** The e-mail address of the account that a token belongs to. This doesn't sign in. */
  ownerOf(customToken: string): Promise<string | null>;
  signOut(): Promise<void>;
  idToken(forceRefresh: boolean): Promise<string | null>;
  /** When the current token expires, in milliseconds since 1970. */
  tokenExpiry(): Promise<number | null>;
}

const isSignInConfigured = (settings: SignInSettings) =>
  [
    settings.apiKey,
    settings.authDomain,
    settings.projectId,
    settings.appId,
    settings.messagingSenderId,
  ].every(Boolean);

export function connectHostedSignIn(settings: SignInSettings): HostedSignIn | undefined {
  if (!isSignInConfigured(settings)) return undefined;
  surviveBadAnswers();
  const { serviceUrl, ...project } = settings;
  const app = getApps()[0] ?? initializeApp(project);
  // `getAuth` would also load the code for signing in by pop-up and phone.
  const connect = (to: FirebaseApp, persistence: Persistence) => {
    const auth = initializeAuth(to, { persistence });
    if (serviceUrl) connectAuthEmulator(auth, serviceUrl, { disableWarnings: true });
    return auth;
  };
  const auth = connect(app, browserLocalPersistence);

  return {
    get currentUser() {
      return auth.currentUser;
    },
    onUserChange: (listener) => void onAuthStateChanged(auth, listener),
    persist: () => setPersistence(auth, browserLocalPersistence),
    settled: () => auth.authStateReady(),
    enterWithEmail: async (email, password) =>
      (await signInWithEmailAndPassword(auth, email, password)).user,
    createAccount: async (email, password) =>
      (await createUserWithEmailAndPassword(auth, email, password)).user,
    enterWithToken: async (token) => (await signInWithCustomToken(auth, token)).user,
    async ownerOf(token) {
      const visit = initializeApp(project, crypto.randomUUID());
      try {
        return (await signInWithCustomToken(connect(visit, inMemoryPersistence), token)).user.email;
      } finally {
        await deleteApp(visit);
      }
    },
    signOut: () => signOut(auth),
    idToken: async (forceRefresh) => (await auth.currentUser?.getIdToken(forceRefresh)) ?? null,
    tokenExpiry: async () => {
      const token = await auth.currentUser?.getIdTokenResult();
      return token ? Date.parse(token.expirationTime) : null;
    },
  };
}
