import type { LibraryReader } from '../data-urls.ts';
import type { ManagedMediaCredential } from '../options.ts';
import type { EditReceiver, ImageEdit } from './image-edit.ts';
import type { OpenEdits } from './open-edits.ts';

/** The sign-in of the person who uses a tool. */
export interface Person {
  idToken: string;
  timezone?: string;
}

export interface ToolRequest extends ImageEdit, Person {
  /** The result's title in the media history. */
  name: string;
}

/** The parts that differ between the desktop application and the browser. */
export interface ImageToolHost extends EditReceiver {
  cloudBaseUrl(): string;
  userId(): string;
  /** Runs before anything is paid. Throws when the edit can't be sent or its picture can't be saved. */
  prepare(edit: ImageEdit, person: Person): Promise<void>;
  credentialFor(model: string): ManagedMediaCredential;
  /** Gets a new key after the gateway has refused the current one. */
  repairCredential(model: string, person: Person): Promise<ManagedMediaCredential>;
  edits: OpenEdits;
  /** Saves the picture in the media history. */
  save(picture: { data: string; prompt: string; taskId: string }): Promise<{ url: string }>;
  readLibraryAsset?: LibraryReader;
  /** Whether the window still receives answers. */
  isConnected(): boolean;
}
