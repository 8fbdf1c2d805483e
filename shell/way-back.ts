import { resolve } from 'node:path';
import { app } from 'electron';
import { Failure } from '../shared/failure.ts';
import { openOutside } from './open-outside.ts';

/** Makes the system bring us the links of our scheme. Answers whether it will. */
export function registerScheme(scheme: string) {
  const [, script] = process.argv;
  return process.defaultApp && script
    ? app.setAsDefaultProtocolClient(scheme, process.execPath, [resolve(script)])
    : app.setAsDefaultProtocolClient(scheme);
}

/** Opens an address outside, unless it sends people back by a link that would never arrive. */
export async function openWithWayBack(scheme: string, address: string) {
  const comesBack = URL.canParse(address) && new URL(address).searchParams.has('returnScheme');
  if (comesBack && !registerScheme(scheme)) {
    throw new Failure(
      "This computer doesn't bring sign-ins back from the browser. Use your email and password.",
      { code: 'NO_WAY_BACK', statusCode: 501 },
    );
  }
  await openOutside(address);
}
