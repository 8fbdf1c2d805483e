/** The state of the application's automatic updates. */
export interface UpdateState {
  /** Whether this installation can update itself. */
  enabled: boolean;
  status: 'idle' | 'checking' | 'available' | 'downloading' | 'downloaded' | 'error' | 'disabled';
  currentVersion: string;
  availableVersion: string | null;
  /** The version that is ready to be installed, whatever a later check has found. */
  downloadedVersion: string | null;
  releaseNotes: string | null;
  /** The progress of the download in percent. */
  progress: number;
  /** A message for the user. */
  message: string | null;
  /** The time of the last check, as ISO 8601. */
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
