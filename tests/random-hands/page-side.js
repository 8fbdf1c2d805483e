// @ts-nocheck This is the page's side: the types here know Node alone.

/** What a person sees of the canvas, and where their keys would go. */
export function seeCanvas() {
  const world = document.querySelector('[data-canvas-world]');
  const { a: zoom, e, f } = new DOMMatrix(world.style.transform);
  const surface = document.querySelector('#canvas-background').getBoundingClientRect();
  const overlays = [...document.querySelectorAll('[data-canvas-overlay]:not([inert])')].map((bar) =>
    bar.getBoundingClientRect(),
  );
  const cards = {};
  for (const node of document.querySelectorAll('[data-testid="canvas-node"]')) {
    const card = node.querySelector('[data-testid="canvas-node-card"]');
    if (!card) continue;
    const { left, top, right, bottom } = card.getBoundingClientRect();
    const { e: x, f: y } = new DOMMatrix(node.style.transform);
    cards[node.dataset.nodeId] = {
      type: node.dataset.nodeType,
      x,
      y,
      box: { left, top, right, bottom },
      says: {
        name: node.querySelector('[data-testid="node-title"]')?.textContent,
        text: node.querySelector('[data-testid="text-node-input"]')?.value,
        counter: node.querySelector('[data-testid="node-result-counter"]')?.textContent,
      },
      isSelected: node.dataset.selected !== undefined,
      isInSight:
        left >= surface.left &&
        top >= surface.top &&
        right <= surface.right &&
        bottom <= surface.bottom &&
        !overlays.some(
          (bar) => bar.left < right && bar.right > left && bar.top < bottom && bar.bottom > top,
        ),
    };
  }
  const { activeElement } = document;
  const keepers = 'input, textarea, [contenteditable="true"], [data-owns-keys]';
  const keeper = activeElement?.closest(keepers)?.dataset.testid;
  const owner = activeElement?.closest('[data-testid="canvas-node"]')?.dataset.nodeId;
  const gesture =
    '[data-canvas-interaction], [data-canvas-panning], [data-canvas-node-dragging], [data-canvas-connecting]';
  const overlay = '[role="menu"], [role="dialog"], [data-testid="media-viewer"]';
  return {
    size: { width: surface.width, height: surface.height },
    view: { x: e, y: f, zoom },
    cards,
    lines: [...document.querySelectorAll('[data-testid="connection-edge"]')].map(
      ({ dataset: { parentId, childId } }) => `${parentId} ${childId}`,
    ),
    groups: [...document.querySelectorAll('[data-testid="group-label"]')].map(
      (label) => label.textContent,
    ),
    prompt: document.querySelector('[data-testid="node-prompt-input"]')?.textContent,
    playing: [...document.querySelectorAll('video, audio')]
      .filter((player) => !player.paused && !player.muted)
      .map((player) => player.closest('[data-testid="canvas-node"]')?.dataset.nodeId),
    hovered: document.querySelector('[data-testid="canvas-node"]:hover')?.dataset.nodeId,
    keys: { owner, keeper },
    panelOf: [...document.querySelectorAll('[data-testid="node-controls"]')]
      .map((panel) => panel.closest('[data-testid="canvas-node"]')?.dataset.nodeId)
      .find(Boolean),
    isInGesture: document.querySelector(gesture) !== null,
    isCovered: [...document.querySelectorAll(overlay)].some((element) => element.checkVisibility()),
  };
}

/**
 * Those of the points at which this card lies on top, or nothing if there is no id, each with what is there.
 * No panel is as near as the margin.
 */
export function findSpots({ id, points, margin }) {
  const controls = [
    'button, a, input, textarea, select, audio, [contenteditable="true"], [role="slider"]',
    '[data-testid="node-resize-handle"], [data-testid$="-trim-editor"]',
  ].join();
  const steps = [-margin, 0, margin];
  const isOnCanvas = (x, y) => document.elementFromPoint(x, y)?.closest('#canvas-background');
  return points.flatMap(({ x, y }) => {
    if (!steps.every((dx) => steps.every((dy) => isOnCanvas(x + dx, y + dy)))) return [];
    const hit = document.elementFromPoint(x, y);
    // A hand that isn't quite steady would press what lies beside an edge.
    const nodeAt = (element) => element.closest('[data-testid="canvas-node"]');
    const beside = document.elementFromPoint(x - 1, y);
    if (nodeAt(hit) !== nodeAt(beside) || beside.closest(controls)) return [];
    if (!id) return hit.id === 'canvas-background' ? [{ x, y }] : [];
    const card = hit.closest('[data-testid="canvas-node-card"]');
    if (!card || nodeAt(card).dataset.nodeId !== id || hit.closest(controls)) return [];
    // The lower part of a clip's player has the browser's controls.
    const { bottom, width } = hit.getBoundingClientRect();
    const isOnBar = hit.matches('video[controls]') && y > bottom - (80 * width) / hit.offsetWidth;
    if (isOnBar) return [];
    const named = hit.closest('[data-testid]').dataset.testid;
    return [{ x, y, on: named === 'canvas-node-card' ? hit.tagName.toLowerCase() : named }];
  });
}

/** Whether a press in the middle of this element reaches it. */
export function isOnTop(element) {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return element.contains(document.elementFromPoint((left + right) / 2, (top + bottom) / 2));
}

/** Whether the canvas goes on around this point as far as the margin, with no panel over it. */
export function hasRoom({ x, y, margin }) {
  const steps = [-margin, 0, margin];
  const isOnCanvas = (dx, dy) =>
    document.elementFromPoint(x + dx, y + dy)?.closest('#canvas-background');
  return steps.every((dx) => steps.every((dy) => isOnCanvas(dx, dy)));
}

/** The middle of a part of a card, if a press there reaches it. */
export function findMiddle({ id, part }) {
  const node = document.querySelector(`[data-testid="canvas-node"][data-node-id="${id}"]`);
  const element = node?.querySelector(`[data-testid="${part}"]`);
  if (!element) return undefined;
  const { left, top, right, bottom } = element.getBoundingClientRect();
  const [x, y] = [Math.round((left + right) / 2), Math.round((top + bottom) / 2)];
  return element.contains(document.elementFromPoint(x, y)) ? { x, y } : undefined;
}

/** Whether a press at this point reaches what the selector names. */
export const isReached = ({ selector, x, y }) =>
  Boolean(document.elementFromPoint(x, y)?.closest(selector));

/**
 * The selected card's player, with the places that a press on it is for. The browser draws its controls itself and
 * tells nobody where they are, so they are measured from the edges, as they look at 100 %.
 */
export function findPlayer({ id }) {
  const player = document.querySelector(`[data-node-id="${id}"] :is(audio, video)[controls]`);
  if (!player) return undefined;
  const { left, top, right, bottom } = player.getBoundingClientRect();
  const zoom = (right - left) / player.offsetWidth;
  const isSound = player.matches('audio');
  const [start, end, rise] = isSound ? [135, 58, 18] : [17, 44, 24];
  const button = { x: left + 26 * zoom, y: bottom - (isSound ? 18 : 50) * zoom };
  const line = { left: left + start * zoom, right: right - end * zoom, y: bottom - rise * zoom };
  const isReached = ({ x, y }) => document.elementFromPoint(x, y) === player;
  const places = [button, { ...line, x: line.left }, { ...line, x: line.right }];
  // On a narrow player, the line is too short to aim at.
  const isFree = player.offsetWidth > 300 && places.every(isReached);
  // In the middle may be the number of a take.
  const beside = { x: left + (right - left) / 4, y: top + (bottom - top) * 0.45 };
  const picture = !isSound && isReached(beside) ? beside : undefined;
  const { paused, currentTime, duration } = player;
  return { button, line, picture, isFree, isPlaying: !paused, heard: currentTime / duration };
}
