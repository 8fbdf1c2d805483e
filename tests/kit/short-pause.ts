/**
 * Stands in for `shared/pause.ts`. Pauses keep their proportion to the time limits, so that the sandbox
 * has long enough to make a clip on a busy computer too.
 */
export const pause = (ms: number) => new Promise((done) => setTimeout(done, ms / 20));
