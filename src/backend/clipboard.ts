import type { Answer, Payload } from '../../shared/ipc-contracts.ts';
import { callShell } from './shell.ts';

export type ClipboardContent = Answer<'read-clipboard'>;

/** Writes text, HTML and a picture to the clipboard at the same time. */
export const writeClipboard = (content: Payload<'write-clipboard'>) =>
  callShell('write-clipboard', content);

export const readClipboard = (): Promise<ClipboardContent> => callShell('read-clipboard');
