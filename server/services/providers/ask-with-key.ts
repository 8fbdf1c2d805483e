import { Failure } from '../../../shared/failure.ts';
import { fetchPatiently } from '../../utils/patient-fetch.ts';

const TIMEOUT_MS = 30_000;
const LARGEST_ANSWER = 16 * 1024 ** 2;

interface KeyQuestion {
  headers: Record<string, string>;
  /** The sentence that the user reads, from the status and what the service says. */
  describeRefusal?(status: number, reason: string | undefined): string;
}

/** Asks a service something that costs nothing and only a good key may ask. */
export async function askWithKey(
  address: string,
  { headers, describeRefusal = (status, reason) => reason ?? `HTTP ${status}` }: KeyQuestion,
): Promise<Record<string, unknown>> {
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const response = await fetchPatiently(address, { headers, signal }, LARGEST_ANSWER);
  const { ok, status: statusCode } = response;
  const answer = (await response.json().catch(() => undefined)) as
    | Record<string, unknown>
    | undefined;
  // The page of a proxy says nothing about a key.
  if (ok && !answer) throw new Failure('The service gave no answer that can be read. Try again.');
  if (ok && answer) return answer;
  const { error, message } = answer ?? {};
  const inner = (error as { message?: unknown } | undefined)?.message;
  const reason = [error, inner, message].find((one) => typeof one === 'string' && one !== '');
  throw new Failure(describeRefusal(statusCode, reason as string | undefined), { statusCode });
}
