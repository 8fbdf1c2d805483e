/**
 * Keeps the last answer for the same arguments. Components ask several times for each change, and some
 * answers take long on a large canvas.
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
