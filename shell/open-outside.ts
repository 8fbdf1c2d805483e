import { shell } from 'electron';
import { Failure } from '../shared/failure.ts';

const PROTOCOLS = ['http:', 'https:', 'mailto:'];

/**
 * Opens an address in the system's own program. Only these schemes are allowed, since others can
 * start programs.
 */
export async function openOutside(address: string) {
  if (!URL.canParse(address) || !PROTOCOLS.includes(new URL(address).protocol)) {
    throw new Failure('Only web and e-mail addresses can be opened outside the application', {
      code: 'VALIDATION_ERROR',
      statusCode: 400,
    });
  }
  await shell.openExternal(address);
}
