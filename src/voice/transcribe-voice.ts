import { Failure } from '../../shared/failure.ts';
import { authBackendClient, getSignInIdToken } from '../session/index.ts';

/** Has the account service convert a recording into text. */
export async function transcribeVoice(recording: Blob, durationSeconds: number) {
  const idToken = await getSignInIdToken();
  if (!idToken) throw new Failure('Sign in to use voice input');
  return authBackendClient.transcribeVoice(idToken, recording, durationSeconds || undefined);
}
