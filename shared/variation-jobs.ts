const VARIATION = /:variation:(\d+)$/;

/** The job id of one of the parallel requests that an order is split into. */
export const variationJobId = (orderId: string, number: number) => `${orderId}:variation:${number}`;

/** The ids of all parallel requests that an order can have. */
export const variationJobIdsOf = (orderId: string) =>
  [1, 2, 3, 4].map((number) => variationJobId(orderId, number));

/** The number of a parallel request; undefined for an order that is a single request. */
export function variationNumber(jobId = '') {
  const [, number] = VARIATION.exec(jobId) ?? [];
  return number === undefined ? undefined : Number(number);
}

/** The order id of a job; the job id itself for an order that is a single request. */
export const orderIdOf = (jobId: string) => jobId.replace(VARIATION, '');

export const belongsToOrder = (jobId: string, orderId: string) =>
  jobId === orderId || orderIdOf(jobId) === orderId;
