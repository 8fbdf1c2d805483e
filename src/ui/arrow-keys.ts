export interface Direction {
  x: -1 | 0 | 1;
  y: -1 | 0 | 1;
}

export const ARROWS: Partial<Record<string, Direction>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowRight: { x: 1, y: 0 },
  ArrowDown: { x: 0, y: 1 },
};

/** How far an arrow key moves or resizes something, in pixels of the screen. */
export const stepOf = ({ shiftKey }: { shiftKey: boolean }) => (shiftKey ? 50 : 10);
