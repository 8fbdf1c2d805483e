import type { RequestName } from '../../../shared/contracts/index.ts';
import type { Answer, Payload } from '../../../shared/ipc-contracts.ts';

/** What answers requests in a browser, by the name of the request. */
export type BrowserHandlers = {
  [Name in RequestName]?: (payload: Payload<Name>) => Answer<Name> | Promise<Answer<Name>>;
};
