/**
 * For steps that overlap, such as two requests to open something: the result of one counts only while no
 * newer one has begun.
 */
export function createSteps() {
  let latest = 0;

  /** Returns a function that tells whether no step has begun since this call. */
  function watch() {
    const seen = latest;
    return () => seen === latest;
  }

  return {
    watch,
    /** Begins a step. The returned function tells whether it is still the latest one. */
    begin() {
      latest += 1;
      return watch();
    },
  };
}
