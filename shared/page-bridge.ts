import type { AnalyticsSettings } from './analytics/settings.ts';
import type { Answer, Payload, RequestName } from './ipc-contracts.ts';

/**
 * What the page finds on its window as `morlavex`: its only way to the shell. Requests and events
 * carry plain data; each subscription returns the function that ends it.
 */
export interface PageBridge {
  readonly settings: PageSettings;
  invoke<Name extends RequestName>(
    name: Name,
    payload?: Payload<Name>,
  ): Promise<Envelope<Answer<Name>>>;
  onBrowserAuthTokenEvent(listener: (payload: BrowserAuthPayload) => void): () => void;
  onMenuAction(listener: (event: MenuActionEvent) => void): () => void;
}

/** What entries of the application's menu leave to the page. */
export type MenuAction = 'new-canvas' | 'save-canvas' | 'toggle-theme' | 'open-api-providers';

export interface MenuActionEvent {
  action: MenuAction;
}

/** A failure keeps its code and status only as data: a thrown error would cross with its text alone. */
export type Envelope<Value> = { ok: true; value: Value } | IpcErrorRecord;

export interface IpcErrorRecord {
  ok: false;
  channel: string;
  code: string;
  statusCode: number;
  message: string;
  details: SafeErrorMetadata;
  timestamp: string;
}

/** How a refused sign-in exchange or account status is answered: as data inside an ok envelope. */
export interface AuthErrorAnswer {
  __authError: Pick<IpcErrorRecord, 'message' | 'code' | 'statusCode'>;
}

export interface SafeErrorMetadata {
  code?: string;
  statusCode?: number;
  retryAfterMs?: number;
  limit?: number;
  resetAt?: string;
}

/** The settings of the page that the shell knows at run time. */
export interface PageSettings {
  signIn: SignInSettings;
  cloudBaseUrl: string;
  websiteBaseUrl: string;
  returnScheme: string;
  analytics: AnalyticsSettings;
  /** Signs in by itself during development; never set in a packaged build. */
  developmentAccount?: { email: string; password: string };
}

export interface SignInSettings {
  apiKey: string;
  authDomain: string;
  projectId: string;
  appId: string;
  messagingSenderId: string;
  storageBucket: string;
  /** Base address of another service that speaks the hosted sign-in protocol. */
  serviceUrl?: string;
}

/** What a sign-in link brings back from the system browser: at least one of the two. */
export interface BrowserAuthPayload {
  customToken?: string;
  idToken?: string;
}

/** The channels between the bridge and the shell. */
export const channels = {
  request: 'morlavex:request',
  browserAuth: 'morlavex:browser-auth',
  browserAuthConsumed: 'morlavex:browser-auth-consumed',
  menuAction: 'morlavex:menu-action',
} as const;
