import type { AnalyticsSettings } from './analytics/settings.ts';
import type { RequestName } from './ipc-contracts.ts';
import type { LinkImportProgress } from './link-downloads.ts';
import type { McpCanvasRequest } from './mcp/types.ts';
import type { UpdateState } from './update-state.ts';

/**
 * What the page finds on its window as `morlavex`: its only way to the shell. Events carry plain data.
 */
export interface PageBridge extends PageSubscriptions {
  readonly settings: PageSettings;
  /**
   * Payload and envelope cross as JSON text. Objects would be copied one by one, and a large project
   * stop the window.
   */
  invoke(name: RequestName, payload: string, mayRepeat: boolean): Promise<string>;
  /** Whether the canvas is safe should the window close now; it is until the page says otherwise. */
  reportChangesKept(isKept: boolean): void;
  /** Takes back that the window closes once everything is finished. */
  keepOpen(): void;
}

/** All that the shell pushes to the page, by the operation of the bridge that subscribes to it. */
export interface PageEvents {
  onBrowserAuthTokenEvent: BrowserAuthPayload;
  onMenuAction: MenuActionEvent;
  onClosing: ClosingEvent;
  onMcpCanvasRequest: McpCanvasRequest;
  onLinkImportProgress: LinkImportProgress;
  onUpdaterState: UpdateState;
}

/** Each subscription returns the function that ends it. */
export type PageSubscriptions = {
  [Name in keyof PageEvents]: (listener: (payload: PageEvents[Name]) => void) => () => void;
};

/** The channel of each event; those that are `held` wait for the page to subscribe. */
export const pageEvents: Record<keyof PageEvents, { channel: string; isHeld?: true }> = {
  onBrowserAuthTokenEvent: { channel: 'morlavex:browser-auth', isHeld: true },
  onMenuAction: { channel: 'morlavex:menu-action' },
  onClosing: { channel: 'morlavex:closing' },
  onMcpCanvasRequest: { channel: 'morlavex:mcp-canvas-request' },
  onLinkImportProgress: { channel: 'morlavex:link-progress' },
  onUpdaterState: { channel: 'morlavex:updater-state' },
};

/** What entries of the application's menu leave to the page. */
export type MenuAction =
  'new-canvas' | 'save-canvas' | 'toggle-chat' | 'toggle-theme' | 'open-api-providers';

export interface MenuActionEvent {
  action: MenuAction;
}

/** What has to be finished before the window closes; nothing once it stays open. */
export interface ClosingEvent {
  waitsFor?: { generations: number; isSaving: boolean };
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
  /** A provider's own reason, with nothing private in it. */
  providerMessage?: string;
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
  /** Whether an account signs in by itself, which happens only during development. */
  hasDevelopmentAccount: boolean;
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

/** The other channels between the bridge and the shell. */
export const channels = {
  request: 'morlavex:request',
  /** The page has taken a held event, whose name comes along. */
  taken: 'morlavex:taken',
  /** What `tellWhetherKept` tells. */
  kept: 'morlavex:kept',
  keepOpen: 'morlavex:keep-open',
} as const;

/** A request on its way through the shell, which does not look into the payload. */
export interface PassedRequest {
  name: string;
  /** Whether it may be sent again should its answer be lost. */
  mayRepeat: boolean;
  /** The bytes of the text; the envelope comes back in the same form. */
  payload: Uint8Array;
}
