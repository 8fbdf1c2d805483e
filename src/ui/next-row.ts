const buttonsIn = (row: Element) => [...row.querySelectorAll<HTMLElement>('button:enabled')];

/**
 * Asked when a control loses the focus: answers afterwards which one takes it over if the control's row was
 * removed from its list. That is the same control of the next row, because whoever has pressed Enter twice to
 * delete something must not open or place what follows it. After a button that asks no question
 * (`data-acts-at-once`) it is the first one, so that the next row isn't deleted too. `rest` does when the next
 * row is gone too, or can't be used.
 */
export function findNextRow(control: Element, rest: HTMLElement | undefined) {
  const row = control.closest<HTMLElement>('li, [data-row]');
  const next = row?.nextElementSibling ?? row?.previousElementSibling;
  const buttons = row ? buttonsIn(row) : [];
  // Counted from the end, since some rows lack a button before the last one.
  const place = buttons.indexOf(control as HTMLElement) - buttons.length;
  return () => {
    if (row?.isConnected !== false) return undefined;
    const others = next?.isConnected ? buttonsIn(next) : [];
    // All but the first may be hidden until the focus is in their row.
    others[0]?.focus({ preventScroll: true });
    const same = control.hasAttribute('data-acts-at-once') ? undefined : others.at(place);
    return same ?? others[0] ?? rest;
  };
}
