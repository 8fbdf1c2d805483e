/** How far the application is with its own next version. */
export interface UpdateState {
  /** Updates can run here. */
  enabled: boolean;
  status: 'idle' | 'checking' | 'available' | 'downloading' | 'downloaded' | 'error' | 'disabled';
  currentVersion: string;
  availableVersion: string | null;
  downloadedVersion: string | null;
  releaseNotes: string | null;
  /** Percent of the download. */
  progress: number;
  /** A sentence for the person. */
  message: string | null;
  /** ISO 8601. */
  checkedAt: string | null;
}

export const createInitialUpdateState = (currentVersion = '0.0.0'): UpdateState => ({
  enabled: false,
  status: 'idle',
  currentVersion,
  availableVersion: null,
  downloadedVersion: null,
  releaseNotes: null,
  progress: 0,
  message: null,
  checkedAt: null,
});
