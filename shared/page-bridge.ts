import type { AnalyticsSettings } from './analytics/settings.ts';
import type { RequestName } from './contracts/index.ts';
import type { LinkImportProgress } from './link-downloads.ts';
import type { McpCanvasRequest } from './mcp/types.ts';
import type { UpdateState } from './update-state.ts';

/**
 * The object `window.morlavex`, through which the page talks to the shell. Events carry plain data.
 */
export interface PageBridge extends PageSubscriptions {
  readonly settings: PageSettings;
  /**
   * Sends a request. Payload and answer are JSON text, since copying the objects of a large project
   * one by one would block the window.
   */
  invoke(name: RequestName, payload: string, mayRepeat: boolean): Promise<string>;
  /**
   * Says whether the latest changes of the canvas are stored, so that the window can close without
   * losing them. Until the first report they count as stored.
   */
  reportChangesKept(isKept: boolean): void;
  /** Cancels closing the window while it waits for generations or a save to finish. */
  keepOpen(): void;
}

/**
 * The events that the shell sends to the page, by the name of the function that subscribes to each.
 */
export interface PageEvents {
  onBrowserAuthTokenEvent: BrowserAuthPayload;
  onMenuAction: MenuActionEvent;
  onClosing: ClosingEvent;
  onMcpCanvasRequest: McpCanvasRequest;
  onLinkImportProgress: LinkImportProgress;
  onUpdaterState: UpdateState;
}

/** The functions that subscribe to events. Each returns a function that ends the subscription. */
export type PageSubscriptions = {
  [Name in keyof PageEvents]: (listener: (payload: PageEvents[Name]) => void) => () => void;
};

/** The channel of each event. Events with `isHeld` wait until the page subscribes. */
export const pageEvents: Record<keyof PageEvents, { channel: string; isHeld?: true }> = {
  onBrowserAuthTokenEvent: { channel: 'morlavex:browser-auth', isHeld: true },
  onMenuAction: { channel: 'morlavex:menu-action' },
  onClosing: { channel: 'morlavex:closing' },
  onMcpCanvasRequest: { channel: 'morlavex:mcp-canvas-request' },
  onLinkImportProgress: { channel: 'morlavex:link-progress' },
  onUpdaterState: { channel: 'morlavex:updater-state' },
};

/** The menu entries that the page handles. */
export type MenuAction =
  'new-canvas' | 'save-canvas' | 'toggle-chat' | 'toggle-theme' | 'open-api-providers';

interface MenuActionEvent {
  action: MenuAction;
}

/**
 * What the window waits for before it closes; `waitsFor` is undefined when it stays open after all.
 */
export interface ClosingEvent {
  waitsFor?: { generations: number; isWritingFiles: boolean; isSaving: boolean };
}

/** The element of the start page in which a browser gets the settings, as encoded JSON. */
export const SETTINGS_ELEMENT = 'morlavex-settings';

/** Settings that the shell, or the backend for a browser, reads at start and passes to the page. */
export interface PageSettings {
  signIn: SignInSettings;
  cloudBaseUrl: string;
  websiteBaseUrl: string;
  returnScheme: string;
  analytics: AnalyticsSettings;
  /** Whether a development account signs in automatically. */
  hasDevelopmentAccount: boolean;
}

export interface SignInSettings {
  apiKey: string;
  authDomain: string;
  projectId: string;
  appId: string;
  messagingSenderId: string;
  storageBucket: string;
  /** The address of a replacement for the hosted sign-in service that speaks the same protocol. */
  serviceUrl?: string;
}

/**
 * The token or tokens that a sign-in link brings back from the system browser. There is at least
 * one.
 */
export interface BrowserAuthPayload {
  customToken?: string;
  idToken?: string;
}

/** The channels for messages from the page to the shell. */
export const channels = {
  request: 'morlavex:request',
  /** The page has received an event with `isHeld`; the message carries the event's name. */
  taken: 'morlavex:taken',
  /** The message of `reportChangesKept`. */
  kept: 'morlavex:kept',
  keepOpen: 'morlavex:keep-open',
} as const;

/** A request on its way through the shell, which doesn't read the payload. */
export interface PassedRequest {
  name: string;
  /** Whether the request may be sent again when the answer is lost. */
  mayRepeat: boolean;
  /** The JSON text as bytes. The answer has the same form. */
  payload: Uint8Array;
}
