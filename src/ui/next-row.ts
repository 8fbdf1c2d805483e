/**
 * Asked when a control loses the focus: answers afterwards which one takes it over if the control's row was
 * removed from its list. `rest` does when the list is empty.
 */
export function findNextRow(control: Element, rest: HTMLElement | undefined) {
  const row = control.closest('li, [data-row]');
  const next = row?.nextElementSibling ?? row?.previousElementSibling;
  return () => (row?.isConnected === false ? (next?.querySelector('button') ?? rest) : undefined);
}
