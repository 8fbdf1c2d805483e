/*
 * Makes a new RSA key pair when the module loads and puts the private half into the account's
 * JSON, so a signature made from it matches the exported public half.
 */
import { generateKeyPairSync } from 'node:crypto';

const { privateKey, publicKey } = generateKeyPairSync('rsa', {
  modulusLength: 2048,
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  publicKeyEncoding: { type: 'spki', format: 'pem' },
});

/** The content of a Google service account file. */
export const SERVICE_ACCOUNT = JSON.stringify({
  type: 'service_account',
  project_id: 'boats',
  private_key: privateKey,
  client_email: 'ada@boats.iam.gserviceaccount.com',
  token_uri: 'https://evil.test/token',
});
export { privateKey as PRIVATE_KEY, publicKey as PUBLIC_KEY };
