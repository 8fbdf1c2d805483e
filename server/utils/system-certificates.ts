import tls from 'node:tls';
import { Worker } from 'node:worker_threads';
import { messageOf } from '../../shared/failure.ts';
import { pause } from '../../shared/pause.ts';

/** Reading the certificates takes a moment, in which this process would answer nobody. */
const READER = `require('node:worker_threads').parentPort.postMessage(require('node:tls').getCACertificates('system'))`;

/** How long the first requests wait for the system. */
const PATIENCE_MS = 5000;

let trusted: Promise<unknown> | undefined;

/**
 * Lets this process trust the certificates that the system trusts, as the window does. Antivirus programs and
 * company networks open secure connections with one of their own, which Node doesn't know.
 */
export function trustSystemCertificates() {
  trusted ??= Promise.race([addSystemCertificates(), pause(PATIENCE_MS)]);
  return trusted;
}

async function addSystemCertificates() {
  try {
    const system = await readSystemCertificates();
    const known = tls.getCACertificates('default');
    const all = new Set([...known, ...system]);
    if (all.size > known.length) tls.setDefaultCACertificates([...all]);
  } catch (error) {
    console.warn('[Network] The certificates of the system:', messageOf(error));
  }
}

const readSystemCertificates = () =>
  new Promise<string[]>((read, fail) => {
    const reader = new Worker(READER, { eval: true, execArgv: [] });
    reader.once('message', read).once('error', fail);
    reader.once('exit', () => fail(new Error('They could not be read')));
  });
