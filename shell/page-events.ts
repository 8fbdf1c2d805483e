/*
 * Sends an event to the page on its channel, with the payload's type tied to its name.
 */
import type { WebContents } from 'electron';
import { type PageEvents, pageEvents } from '../shared/page-bridge.ts';

export const pushToPage = <Name extends keyof PageEvents>(
  page: Pick<WebContents, 'send'>,
  name: Name,
  payload: PageEvents[Name],
) => page.send(pageEvents[name].channel, payload);
