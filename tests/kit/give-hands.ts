/** Lets the pointer of the browsers that a test opens move and press as a person does. Benchmarks press at once. */
export async function giveHands() {
  if (process.env.VITEST) await import('./hands.ts');
}
