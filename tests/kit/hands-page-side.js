// @ts-nocheck This is the page's side: the types here know Node alone.

/** The first of the spots at which a press means this element, and nothing smaller on it. */
export function findSpot([, element, spots]) {
  // In these, the spot is the value, or the place of the cursor.
  const measured = 'input, textarea, [contenteditable="true"], canvas, svg, [role="slider"]';
  if (element.matches(measured)) return undefined;
  const smaller = `${measured}, button, a, select, video, audio, [role="button"], [tabindex]`;
  return spots.find(({ x, y }) => {
    const hit = document.elementFromPoint(x, y);
    return hit && element.contains(hit) && (hit.closest(smaller)?.contains(element) ?? true);
  });
}

/** Remembers what the test means to press. */
export function rememberMeant(given) {
  window.meant = given[1];
}

/** Remembers the view and what is about to be pressed. */
export function rememberPress({ x, y }) {
  const { meant } = window;
  window.pressed = undefined;
  window.meant = undefined;
  const world = document.querySelector('[data-canvas-world]');
  if (!world) return;
  const target = document.elementFromPoint(x, y);
  // What is meant has just moved away: the driver takes such a press back, and tries again.
  if (meant && !meant.contains(target) && !target?.contains(meant)) return;
  const node = target?.closest('[data-testid="canvas-node"]');
  const card = target?.closest('[data-testid="canvas-node-card"]');
  const isControl = target?.closest('button, a, input, textarea, [contenteditable="true"], video');
  const isOnCanvas = !isControl && Boolean(card || target?.id === 'canvas-background');
  const { left, top, right, bottom } = (card ?? document.body).getBoundingClientRect();
  const isInSight = left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight;
  const view = world.style.transform;
  // What is placed is brought into view.
  const isPlacing = document.querySelector('[data-testid="blueprint-ghost-hint"]') !== null;
  const isViewToStay = isOnCanvas && isInSight && !isPlacing;
  window.pressed = { x, y, view, node, isOnCanvas, isViewToStay };
}

/** Throws if the press or drag that ends here goes on, or the view or the keys went elsewhere. */
export async function lookAfterPress({ fault, x, y, button }) {
  if (!window.pressed) return;
  const tell = (what) => {
    throw new Error(`${fault} ${what}`);
  };
  // A page in the background draws no frames.
  const frame = new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  await Promise.race([frame, new Promise((done) => setTimeout(done, 100))]);
  const { view, node, isOnCanvas, ...start } = window.pressed;
  // Other buttons drag the view itself, and near the window's edge it moves along with what is dragged.
  const edge = 64;
  const isInside = (end) => Math.min(end.x, end.y, innerWidth - end.x, innerHeight - end.y) > edge;
  const isDragged = Math.hypot(x - start.x, y - start.y) > 4;
  const isWithinView = button === 'left' && isInside(start) && isInside({ x, y });
  const isViewToStay = start.isViewToStay && (!isDragged || isWithinView);
  const gesture = [
    '[data-canvas-interaction]',
    '[data-canvas-panning]',
    '[data-canvas-node-dragging]',
    '[data-canvas-connecting]',
  ];
  if (document.querySelector(gesture.join())) tell('its gesture went on');
  const now = document.querySelector('[data-canvas-world]')?.style.transform;
  if (isViewToStay && now && now !== view) tell(`the view moved from ${view} to ${now}`);
  const { activeElement } = document;
  const isWriting = activeElement?.matches('input, textarea, [contenteditable="true"]');
  // Who drops a card on the assistant's panel goes on there.
  const panel = document.elementFromPoint(x, y)?.closest('[data-takes-cards]');
  if (isOnCanvas && isWriting && !(panel ?? node)?.contains(activeElement))
    tell(`the keys stayed in ${activeElement.outerHTML.slice(0, 200)}`);
}
