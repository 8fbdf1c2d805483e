const VARIATION = /:variation:(\d+)$/;

/** Parallel requests of one order carry its id and their number. */
export const variationJobId = (orderId: string, number: number) => `${orderId}:variation:${number}`;

/** Nothing for an order that is a single request. */
export function variationNumber(jobId = '') {
  const [, number] = VARIATION.exec(jobId) ?? [];
  return number === undefined ? undefined : Number(number);
}

/** The order that a request belongs to; its own id when it is the only one. */
export const orderIdOf = (jobId: string) => jobId.replace(VARIATION, '');

export const isOfOrder = (jobId: string, orderId: string) =>
  jobId === orderId || orderIdOf(jobId) === orderId;
