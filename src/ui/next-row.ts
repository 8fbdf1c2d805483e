/**
 * Asked when a control loses the focus: answers afterwards which one takes it over if the control's row was
 * removed from its list. `rest` does when the next row is gone too, or can't be used.
 */
export function findNextRow(control: Element, rest: HTMLElement | undefined) {
  const row = control.closest('li, [data-row]');
  const next = row?.nextElementSibling ?? row?.previousElementSibling;
  return () => {
    if (row?.isConnected !== false) return undefined;
    return (next?.isConnected && next.querySelector<HTMLElement>('button:enabled')) || rest;
  };
}
