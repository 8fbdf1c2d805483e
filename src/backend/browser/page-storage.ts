import { Failure } from '../../../shared/failure.ts';

let makeRoom = () => {};

/** Sets the function that removes what is no longer needed when the storage is full. */
export const whenStorageIsFull = (remove: () => void) => {
  makeRoom = remove;
};

/** Stores a text in the browser. Its own error for a full storage is not meant for people. */
export function storeInBrowser(key: string, text: string) {
  try {
    localStorage.setItem(key, text);
    return;
  } catch {
    makeRoom();
  }
  try {
    localStorage.setItem(key, text);
  } catch (cause) {
    throw new Failure(
      'The browser has no room left for this page. Save your project, then try again.',
      { code: 'ENOSPC', cause },
    );
  }
}
