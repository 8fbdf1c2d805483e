import type { RequestName } from './ipc-contracts.ts';

/** Sent twice, these do no more than sent once. */
const REPEATABLE: ReadonlySet<RequestName> = new Set([
  'backend-address',
  'generation-status',
  'generation-statuses',
  'cancel-generation',
  'restore-local-account',
  'set-cloud-base-url',
  'sign-in-exchange',
  'ensure-managed-provider',
  'clear-managed-credentials',
  'account-status',
  'read-clipboard',
  'write-clipboard',
  'microphone-access',
  'append-draft',
  'read-draft',
  'unsaved-canvases',
  'discard-draft',
  'keep-queue',
  'read-queue',
  'waiting-queues',
  'get-workflow',
  'get-public-workflow',
  'recent-workflows',
  'workflow-accounts',
  'list-blueprints',
  'get-blueprint',
  'list-library-assets',
  'list-media-history',
  'delete-media',
  'validate-keys',
  'key-status',
  'provider-balance',
  'xai-sign-in-status',
  'mcp-state',
  'mcp-ready',
  'link-preview',
  'cancel-link-import',
]);

/** By these the other side knows the request again: no job is ordered, and no canvas saved, twice. */
const KNOWN_BY: { [Name in RequestName]?: string } = {
  'image-generation': 'jobId',
  'video-generation': 'jobId',
  'save-workflow': 'opening',
};

/** Whether a request may be sent again when nobody knows if it was done. */
export function mayRepeat(name: RequestName, payload: object = {}) {
  const field = KNOWN_BY[name];
  return field ? Boolean(payload[field as keyof typeof payload]) : REPEATABLE.has(name);
}
