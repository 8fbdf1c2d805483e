import type {
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from 'electron';
import type { BackendAddress } from '../../shared/contracts/shell.ts';
import type { PageEvents } from '../../shared/page-bridge.ts';
import type { UpdateState } from '../../shared/update-state.ts';
import type { ManagedProviderBootstrap } from '../services/providers/managed-provider-credentials.ts';
import type { HeldSession } from './held-session.ts';

/** All that the process of the message handlers may ask of the shell. */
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
  /** Opens what only the application itself may ask of the backend. */
  backendCapability(): Promise<{ token: string }>;
  handOverCredentials(bootstrap: ManagedProviderBootstrap): Promise<void>;
  clearCredentials(): Promise<void>;
  /** Holds what the next process has to know, should this one end. */
  holdSession(session: HeldSession): Promise<void>;
  traceStartup(mark: { stage: string }): Promise<void>;
  /** Tells the page in the first open window, and whether there is one. */
  pushToPage(event: PushedEvent): Promise<{ isDelivered: boolean }>;
}

/** What this process may push to the page. */
type PushedName = 'onMcpCanvasRequest' | 'onLinkImportProgress';
export type PushedEvent = {
  [Name in PushedName]: { name: Name; payload: PageEvents[Name] };
}[PushedName];

export interface ClipboardContent {
  text?: string;
  html?: string;
  /** A picture, as PNG. */
  bytes?: Uint8Array;
}

/** What the shell asks of that process. */
export interface MessageServices {
  /** Comes first: what the process before this one knew. */
  resume(session: HeldSession): Promise<void>;
  /** Passes on a request of the page: `bytes` hold its payload, then its envelope, as JSON. */
  request(request: { name: string; bytes: Uint8Array }): Promise<{ bytes: Uint8Array }>;
  /** The file that shows a picture of the library in this width; none when the path names none. */
  findPreview(preview: { path: string; width: number }): Promise<{ path?: string }>;
  /** How many orders with managed models would be lost with this process. */
  countWithoutTask(): Promise<{ count: number }>;
  /** No page shows a canvas until the next one says so. */
  canvasClosed(): Promise<void>;
  /** Answers at once, unless the process hangs. */
  giveSignOfLife(): Promise<void>;
  /** Resolves when what was asked before is done. */
  finish(): Promise<void>;
}
