import { Failure } from '../../../shared/failure.ts';

/** Stores a text in the browser. Its own error for a full storage is not meant for people. */
export function storeInBrowser(key: string, text: string) {
  try {
    localStorage.setItem(key, text);
  } catch (cause) {
    throw new Failure(
      'The browser has no room left for this page. Save and close your other tabs with Morlavex, then try again.',
      { code: 'ENOSPC', cause },
    );
  }
}
