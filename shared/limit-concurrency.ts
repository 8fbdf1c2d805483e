/** Runs at most `count` tasks at once. The others wait in their order. */
export function limitConcurrency(count: number) {
  const waiting: (() => void)[] = [];
  let free = count;

  return async <Result>(work: () => Promise<Result>): Promise<Result> => {
    if (free > 0) free -= 1;
    else await new Promise<void>((start) => waiting.push(start));
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else free += 1;
    }
  };
}
