import { monitorEventLoopDelay } from 'node:perf_hooks';

/** Prints one figure a line; nothing here ever fails on a time. */
export const print = (what: string, figure: string) =>
  console.log(`  ${what.padEnd(58)} ${figure}`);

export const megabytes = (bytes: number) => `${Math.round(bytes / 1024 ** 2)} MB`;

export const milliseconds = (time: number) => `${time.toFixed(time < 10 ? 1 : 0)} ms`;

/** How long the work takes, and what it answers. */
export async function timed<Result>(work: () => Result | Promise<Result>) {
  const start = performance.now();
  const result = await work();
  return { result, time: performance.now() - start };
}

export async function measure(what: string, work: () => unknown) {
  const { time } = await timed(work);
  print(what, milliseconds(time));
}

/** The same, with the longest time for which the process answered nobody else. */
export async function measureWithOthers(what: string, work: () => unknown) {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await measure(what, work);
  delay.disable();
  print('  others waited at most', milliseconds(delay.max / 1e6));
}

/** The usual and the worst of many. */
export function describeTimes(times: number[]) {
  const sorted = [...times].sort((a, b) => a - b);
  const at = (part: number) => sorted[Math.floor((sorted.length - 1) * part)] ?? 0;
  return `median ${milliseconds(at(0.5))}, 95 % ${milliseconds(at(0.95))}, worst ${milliseconds(at(1))}`;
}

export const meanAndWorst = (times: number[]) =>
  `mean ${milliseconds(times.reduce((sum, time) => sum + time, 0) / times.length)}, worst ${milliseconds(Math.max(...times))}`;
