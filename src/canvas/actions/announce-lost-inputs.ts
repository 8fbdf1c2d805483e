import { findLostInputs } from '../../document/inputs/lost-inputs.ts';
import { canvas } from '../../document/store.ts';
import { quoteTitle } from '../../queue/queue-waits.ts';
import { showNote } from '../../ui/alerts.tsx';

let takeBack = () => {};

/** Makes a change, then tells the person which nodes have lost an input by it. */
export function announceLostInputs(change: () => void) {
  const before = findLostInputs(canvas.getState().nodes);
  change();
  takeBack();
  const { nodes } = canvas.getState();
  const lost = findLostInputs(nodes);
  const losers = nodes.filter(({ id }) => lost.has(id) && !before.has(id));
  if (losers.length === 0) return;
  const [first, second] = losers.map(quoteTitle);
  const names =
    losers.length > 2
      ? `${first} and ${losers.length - 1} others`
      : second
        ? `${first} and ${second}`
        : first;
  takeBack = showNote(
    `No longer an input of ${names}, which used another of these pictures. Leaf back to connect it again.`,
  );
}
