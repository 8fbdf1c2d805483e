import type { Answer, Payload } from '../../shared/ipc-contracts.ts';
import { callShell } from './shell.ts';

export type ClipboardContent = Answer<'read-clipboard'>;

/** Text, HTML and a picture at once, which pages can't do with each of them. */
export const writeClipboard = (content: Payload<'write-clipboard'>) =>
  callShell('write-clipboard', content);

export const readClipboard = (): Promise<ClipboardContent> => callShell('read-clipboard');
