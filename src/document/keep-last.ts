/**
 * Remembers the last answer. A component asks the store several times for each change, and on a large
 * canvas some answers are long in the making.
 */
export function keepLast<Given extends readonly unknown[], Answer>(
  find: (...given: Given) => Answer,
) {
  let last: { given: Given; answer: Answer } | undefined;
  return (...given: Given): Answer => {
    const isSame = last !== undefined && given.every((one, at) => one === last?.given[at]);
    if (!last || !isSame) last = { given, answer: find(...given) };
    return last.answer;
  };
}
