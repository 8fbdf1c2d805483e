import type { requests } from '../../../shared/contracts/index.ts';
import type { mcpRequests } from '../../../shared/contracts/mcp.ts';

/**
 * The requests that only the desktop application answers. In a browser the page does without them, or
 * asks the backend or the account service directly.
 */
export type DesktopRequest = keyof Pick<
  typeof requests,
  | keyof typeof mcpRequests
  | 'account-status'
  | 'agent-data-agreement'
  | 'cancel-link-import'
  | 'check-for-updates'
  | 'clear-managed-credentials'
  | 'development-account'
  | 'ensure-managed-provider'
  | 'feedback'
  | 'install-update'
  | 'kie-balance'
  | 'link-import'
  | 'link-preview'
  | 'microphone-access'
  | 'onboarding-progress'
  | 'restore-local-account'
  | 'save-all-media-to-device'
  | 'save-media-to-device'
  | 'set-cloud-base-url'
  | 'sign-in-exchange'
  | 'telemetry-snapshot'
  | 'updater-state'
  | 'upload-documents'
  | 'voice-transcription'
>;
