import type { z } from 'zod';
import type { AccountSession } from './account-session.ts';
import { accountContracts } from './contracts/account.ts';
import { blueprintContracts } from './contracts/blueprints.ts';
import { generationContracts } from './contracts/generation.ts';
import { imageToolContracts } from './contracts/image-tools.ts';
import { keyContracts } from './contracts/keys.ts';
import { libraryContracts } from './contracts/library.ts';
import { linkContracts } from './contracts/links.ts';
import { mcpContracts } from './contracts/mcp.ts';
import { mediaToolContracts } from './contracts/media-tools.ts';
import { projectContracts } from './contracts/projects.ts';
import { shellContracts } from './contracts/shell.ts';
import type { KeptDraft } from './draft.ts';
import { Failure } from './failure.ts';
import type { GenerationAnswer, GenerationStatus } from './generation-answers.ts';
import type { ImageToolEnvelope } from './image-tool-answers.ts';
import type {
  AssetHistoryItem,
  AssetHistoryPage,
  BlueprintDocument,
  BlueprintSummary,
  FrozenFrame,
  LibraryAsset,
  MediaSaveResult,
  RememberedAccount,
  StoredDocument,
  TrimmedMedia,
  UploadedDocuments,
  WaitingQueue,
  WorkflowDocument,
  WorkflowSaveResult,
  WorkflowSummary,
} from './library-documents.ts';
import type { CookieBrowserList, LinkImportResult } from './link-downloads.ts';
import type { LinkPreview } from './link-preview.ts';
import type { McpHostState } from './mcp/types.ts';
import type { AuthErrorAnswer } from './page-bridge.ts';
import type {
  KeyCheck,
  ProviderBalance,
  ProviderKeyStatus,
  XaiSignInStart,
  XaiSignInStatus,
} from './provider-keys.ts';
import type { UpdateState } from './update-state.ts';

/** Every request that the page may send to the shell, with the payload that it takes. */
export const contracts = {
  ...shellContracts,
  ...generationContracts,
  ...projectContracts,
  ...blueprintContracts,
  ...libraryContracts,
  ...linkContracts,
  ...mediaToolContracts,
  ...keyContracts,
  ...imageToolContracts,
  ...accountContracts,
  ...mcpContracts,
} satisfies Record<string, z.ZodType>;

export type RequestName = keyof typeof contracts;

/** What the page sends; defaults may be left out. */
export type Payload<Name extends RequestName> = z.input<(typeof contracts)[Name]>;

/** What the handler receives. */
export type ValidPayload<Name extends RequestName> = z.output<(typeof contracts)[Name]>;

/** What each request answers. A request gets its line here together with its handler. */
export interface Answers {
  'development-account': DevelopmentAccount;
  'backend-address': BackendAddress;
  'get-public-workflow': StoredDocument;
  'image-generation': GenerationAnswer;
  'video-generation': GenerationAnswer;
  /** How many of the order's tasks the provider has stopped. */
  'cancel-generation': Done & { stopped: number };
  'generation-status': GenerationStatus;
  /** In the same order; null where nobody could say. */
  'generation-statuses': (GenerationStatus | null)[];
  'restore-local-account': { restored: boolean };
  'set-cloud-base-url': Done;
  'sign-in-exchange': AccountSession | AuthErrorAnswer;
  'ensure-managed-provider': AccountSession;
  'clear-managed-credentials': Done;
  'account-status': Record<string, unknown> | AuthErrorAnswer;
  'voice-transcription': Record<string, unknown>;
  'open-in-browser': Done;
  'save-media-to-device': Cancelled | { success: true; filePath: string };
  'save-all-media-to-device':
    | Cancelled
    | { success: true; directory: string; savedFiles: string[] };
  'updater-state': UpdateState;
  'check-for-updates': UpdateState;
  'install-update': { success: boolean };
  'microphone-access': { granted: boolean; status: string; message?: string };
  'read-clipboard': { text: string; html: string; imageDataUrl: string };
  'write-clipboard': Done;
  'read-draft': KeptDraft | undefined;
  'unsaved-canvases': KeptDraft[];
  'read-queue': string | null;
  'waiting-queues': WaitingQueue[];
  'save-workflow': WorkflowSaveResult;
  'get-workflow': WorkflowDocument;
  'recent-workflows': WorkflowSummary[];
  'workflow-accounts': RememberedAccount[];
  'move-workflow': Done;
  'delete-workflow': Done;
  'upload-documents': UploadedDocuments;
  'agent-data-agreement': Record<string, unknown>;
  'set-cover': { success: true; coverUrl: string };
  'list-blueprints': BlueprintSummary[];
  'create-blueprint': BlueprintDocument;
  'get-blueprint': BlueprintDocument;
  'update-blueprint': BlueprintDocument;
  'delete-blueprint': Done;
  'list-library-assets': LibraryAsset[];
  'save-library-asset': SavedAsset;
  'update-library-asset': SavedAsset;
  'delete-library-asset': Done;
  'list-media-history': AssetHistoryItem[] | AssetHistoryPage;
  'save-media': MediaSaveResult;
  'import-image-url': MediaSaveResult;
  'delete-media': Done;
  'trim-video': TrimmedMedia;
  'trim-audio': TrimmedMedia;
  'freeze-frame': FrozenFrame;
  'analyze-image': { analysis: string; model: string };
  'improve-prompt': {
    improvedPrompt: string;
    recommendedModelIds: string[];
    analysisModel: string | null;
    model: string;
  };
  'describe-image': { description: string };
  'optimize-prompt': { optimizedPrompt: string };
  'remove-background': ImageToolEnvelope;
  upscale: ImageToolEnvelope;
  outpaint: ImageToolEnvelope;
  'validate-keys': KeyCheck;
  'save-keys': Done;
  'key-status': Record<string, ProviderKeyStatus>;
  'delete-keys': Done;
  'kie-balance': { credits: number | null };
  'provider-balance': { balance: ProviderBalance };
  'xai-sign-in-start': XaiSignInStart;
  'xai-sign-in-status': XaiSignInStatus;
  'xai-mode': Done & XaiSignInStatus;
  'xai-disconnect': Done;
  'link-preview': LinkPreview;
  'link-import': LinkImportResult;
  'cancel-link-import': { cancelled: boolean };
  'cookie-browsers': CookieBrowserList;
  'set-cookie-browser': CookieBrowserList;
  'mcp-state': McpHostState;
  'mcp-configure': McpHostState;
  'mcp-set-agent': McpHostState;
  'mcp-rotate-token': McpHostState;
  'mcp-install-skill': { path: string };
  'mcp-ready': { ok: true };
  /** Whether the host still waits for that request. */
  'mcp-claim': { ok: boolean };
  'mcp-reply': { ok: true };
}

/** Signs in by itself during development. */
export interface DevelopmentAccount {
  email: string;
  password: string;
}

export interface Done {
  success: true;
}

export interface SavedAsset extends Done {
  asset: LibraryAsset;
}

/** The user closed the dialog. */
export interface Cancelled {
  success: false;
  canceled: true;
}

export interface BackendAddress {
  baseUrl: string;
  /** Opens the backend to this window, as the header `X-Morlavex-Window` or the query `windowToken`. */
  windowToken: string;
}

export type Answer<Name extends RequestName> = Name extends keyof Answers ? Answers[Name] : unknown;

export type Handlers = {
  [Name in RequestName]?: (payload: ValidPayload<Name>) => Answer<Name> | Promise<Answer<Name>>;
};

/** The payload as its handler may trust it. */
export function validateIpcPayload(name: string, payload: unknown): unknown {
  const value = payload || {};
  if (!Object.hasOwn(contracts, name)) return value;
  const result = contracts[name as RequestName].safeParse(value);
  if (result.success) return result.data;
  throw new Failure(`Invalid payload for ${name}`, { code: 'VALIDATION_ERROR', statusCode: 400 });
}
