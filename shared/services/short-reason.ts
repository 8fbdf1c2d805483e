import { withoutAccountNames } from './account-names.ts';
import { MAY_HAVE_BEEN_CHARGED, NOTHING_CHARGED } from './charge-warning.ts';

/** Sentences that help only programmers and the service's support. */
const FOR_OTHERS =
  /^\(?(?:for more information|if you |you can |to (?:monitor|increase)\b|visit |call |please (?:include|refer|contact \S+@)|support codes?|check that you|team[:,]|(?:request|error|operation) id|\S+=)/i;

/** Our own words, which have to stay. */
const ABOUT_MONEY = [MAY_HAVE_BEEN_CHARGED, NOTHING_CHARGED];

/** The length after which further sentences are left out. */
const LONG_ENOUGH = 240;

/** The beginning of what a service says, without the parts that are meant for others. */
export function shortReason(text: string) {
  const [first = '', ...others] = withoutAccountNames(text.trim()).split(/(?<=[.!?])\s+/);
  let reason = first;
  for (const sentence of others) {
    const isShort = reason.length + sentence.length < LONG_ENOUGH;
    const helps = isShort && !FOR_OTHERS.test(sentence);
    if (helps || ABOUT_MONEY.includes(sentence)) reason += ` ${sentence}`;
  }
  return reason;
}
