/** The browsers whose cookies downloads may use, for the person to choose from. */
export interface CookieBrowserList {
  selected: string;
  /** The one that opens links on this computer. */
  detected: string | null;
  browsers: { id: string; label: string; installed: boolean; isDefault: boolean }[];
}

export interface LinkImportProgress {
  nodeId?: string;
  url: string;
  phase: 'preparing' | 'downloading' | 'saving';
  label: string;
  /** 0 to 100. */
  percent?: number;
  title?: string;
}

/** What came of a link: one file of the library, or several pictures. */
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
