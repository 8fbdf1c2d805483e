/** Marks a button as disabled while it is busy. One that is really disabled would lose the focus. */
export const whileBusy = (isBusy: boolean | undefined, onClick: () => void) => ({
  'aria-disabled': isBusy,
  onClick: () => {
    if (!isBusy) onClick();
  },
});
