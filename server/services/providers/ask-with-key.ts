import { Failure } from '../../../shared/failure.ts';

const TIMEOUT_MS = 30_000;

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
  const response = await fetch(address, { headers, signal: AbortSignal.timeout(TIMEOUT_MS) });
  const { ok, status: statusCode } = response;
  const answer = ((await response.json().catch(() => undefined)) ?? {}) as Record<string, unknown>;
  if (ok) return answer;
  const { error, message } = answer;
  const inner = (error as { message?: unknown } | undefined)?.message;
  const reason = [error, inner, message].find((one) => typeof one === 'string' && one !== '');
  throw new Failure(describeRefusal(statusCode, reason as string | undefined), { statusCode });
}
