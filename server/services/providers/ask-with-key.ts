import { Failure } from '../../../shared/failure.ts';
import { sendToService } from './ask-service.ts';

const TIMEOUT_MS = 30_000;
const LARGEST_ANSWER = 16 * 1024 ** 2;

interface KeyQuestion {
  headers: Record<string, string>;
  /** Makes the error message from the status and the service's own reason. */
  describeRefusal?(status: number, reason: string | undefined): string;
}

/** Sends a free request that is answered only for a valid key. */
export async function askWithKey(
  address: string,
  { headers, describeRefusal = (status, reason) => reason ?? `HTTP ${status}` }: KeyQuestion,
): Promise<Record<string, unknown>> {
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const response = await sendToService(address, { headers, signal }, LARGEST_ANSWER);
  const { ok, status: statusCode } = response;
  const answer = (await response.json().catch(() => undefined)) as
    | Record<string, unknown>
    | undefined;
  if (ok && answer) return answer;
  const { error, message } = answer ?? {};
  const inner = (error as { message?: unknown } | undefined)?.message;
  const reason = [error, inner, message].find((one) => typeof one === 'string' && one !== '');
  throw new Failure(describeRefusal(statusCode, reason as string | undefined), {
    statusCode,
    providerError: answer,
  });
}
