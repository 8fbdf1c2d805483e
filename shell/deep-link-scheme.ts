import { resolve } from 'node:path';
import { app } from 'electron';
import { Failure } from '../shared/failure.ts';
import { openOutside } from './open-outside.ts';

/** Registers the application for links of our scheme. False when the system refuses. */
export function registerDeepLinkScheme(scheme: string) {
  const [, script] = process.argv;
  return process.defaultApp && script
    ? app.setAsDefaultProtocolClient(scheme, process.execPath, [resolve(script)])
    : app.setAsDefaultProtocolClient(scheme);
}

/**
 * Opens an address in the system browser. A sign-in that could not return to the application is
 * refused instead.
 */
export async function openInBrowser(scheme: string, address: string) {
  const comesBack = URL.canParse(address) && new URL(address).searchParams.has('returnScheme');
  if (comesBack && !registerDeepLinkScheme(scheme)) {
    throw new Failure(
      "This computer doesn't bring sign-ins back from the browser. Use your email and password.",
      { code: 'NO_WAY_BACK', statusCode: 501 },
    );
  }
  await openOutside(address);
}
