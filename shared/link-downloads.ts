/** The browsers whose cookies link downloads may use, and the one that is chosen. */
export interface CookieBrowserList {
  selected: string;
  /** The computer's default browser. */
  detected: string | null;
  browsers: { id: string; label: string; installed: boolean; isDefault: boolean }[];
}

export interface LinkImportProgress {
  nodeId?: string;
  url: string;
  phase: 'preparing' | 'downloading' | 'saving';
  label: string;
  /** The progress of the download, from 0 to 100. */
  percent?: number;
  title?: string;
}

/** The result of importing a link: one file in the library, or several pictures. */
export interface LinkImportResult {
  success: true;
  url: string;
  urls?: string[];
  id: string;
  filename: string;
  mediaType: 'image' | 'video' | 'audio';
  mimeType: string;
  title: string;
  sourceUrl: string;
}
