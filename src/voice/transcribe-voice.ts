import { Failure } from '../../shared/failure.ts';
import { authBackendClient, getSignInIdToken } from '../session/index.ts';

/** What somebody said, written down by the account service. */
export async function transcribeVoice(recording: Blob, durationSeconds: number) {
  const idToken = await getSignInIdToken();
  if (!idToken) throw new Failure('Sign in to use voice input');
  return authBackendClient.transcribeVoice(idToken, recording, durationSeconds || undefined);
}
