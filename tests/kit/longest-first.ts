import { readFileSync } from 'node:fs';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** The sum of the times in milliseconds that a test file names. Long tests need a time limit of their own. */
function longestTimeOf({ moduleId }: TestSpecification) {
  const times = readFileSync(moduleId, 'utf8').match(/\b\d+_000\b/g) ?? [];
  return times.reduce((sum, time) => sum + Number(time.replace('_', '')), 0);
}

/** Starts with the files that may take longest, so that no worker is alone with one at the end. */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const times = new Map(files.map((file) => [file, longestTimeOf(file)]));
    return (await super.sort(files)).toSorted((a, b) => times.get(b)! - times.get(a)!);
  }
}
