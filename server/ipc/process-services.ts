import type {
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from 'electron';
import type { BackendAddress } from '../../shared/contracts/shell.ts';
import type { PageEvents } from '../../shared/page-bridge.ts';
import type { UpdateState } from '../../shared/update-state.ts';
import type { ManagedProviderBootstrap } from '../services/providers/managed-account/account-keys.ts';
import type { HeldSession } from './held-session.ts';

/** The services of the shell for the process that answers the page's requests. */
export interface ShellServices {
  showOpenDialog(options: OpenDialogOptions): Promise<OpenDialogReturnValue>;
  showSaveDialog(options: SaveDialogOptions): Promise<SaveDialogReturnValue>;
  readClipboard(): Promise<ClipboardContent>;
  writeClipboard(content: ClipboardContent): Promise<void>;
  microphoneAccess(): Promise<{ status: string }>;
  askForMicrophone(): Promise<{ isAllowed: boolean }>;
  updateState(): Promise<UpdateState>;
  checkForUpdates(): Promise<UpdateState>;
  installUpdate(): Promise<{ isStarted: boolean }>;
  openOutside(address: { url: string }): Promise<void>;
  backendAddress(): Promise<BackendAddress>;
  /** Returns the token for backend routes that only the application itself can use. */
  backendCapability(): Promise<{ token: string }>;
  handOverCredentials(bootstrap: ManagedProviderBootstrap): Promise<void>;
  clearCredentials(): Promise<void>;
  /** Keeps a copy of the session for the next process, in case this one crashes. */
  holdSession(session: HeldSession): Promise<void>;
  traceStartup(mark: { stage: string }): Promise<void>;
  /** Sends an event to the page in the first open window. Returns whether there is one. */
  pushToPage(event: PushedEvent): Promise<{ isDelivered: boolean }>;
}

/** The events that this process can send to the page. */
type PushedName = 'onMcpCanvasRequest' | 'onLinkImportProgress';
type PushedEvent = {
  [Name in PushedName]: { name: Name; payload: PageEvents[Name] };
}[PushedName];

export interface ClipboardContent {
  text?: string;
  html?: string;
  /** A picture in the PNG format. */
  bytes?: Uint8Array;
}

/** The services of that process for the shell. */
export interface MessageServices {
  /** Restores the session of the previous process. Called before anything else. */
  resume(session: HeldSession): Promise<void>;
  /**
   * Answers a request of the page. `bytes` contain the payload and, in the answer, the envelope as
   * JSON.
   */
  request(request: { name: string; bytes: Uint8Array }): Promise<{ bytes: Uint8Array }>;
  /** The file with a library picture in this width. The path is missing if there is no such picture. */
  findPreview(preview: { path: string; width: number }): Promise<{ path?: string }>;
  /** The number of orders with managed models that would be lost if this process ended. */
  countUnrecoverable(): Promise<{ count: number }>;
  /** The page with the canvas was closed. */
  canvasClosed(): Promise<void>;
  /** Answers immediately, so that the shell notices when the process hangs. */
  ping(): Promise<void>;
  /** Resolves when all earlier requests are finished. */
  finish(): Promise<void>;
}
