let awaited: string | undefined;

/** Whoever has just placed a node wants to say what it shows: its panel opens with the cursor in the prompt. */
export const awaitPrompt = (nodeId: string) => {
  awaited = nodeId;
};

export function isPromptAwaited(nodeId: string) {
  const isMeant = awaited === nodeId;
  awaited = undefined;
  return isMeant;
}

/** Puts the cursor into the prompt of the panel that the element belongs to. */
export const focusPrompt = (element: Element | null) =>
  panelOf(element)
    ?.querySelector<HTMLElement>('[data-testid="node-prompt-input"]')
    ?.focus({ preventScroll: true });

/** There the canvas gets its shortcuts, and the prompt is one Tab away. */
export const focusPanel = (element: Element | null) =>
  panelOf(element)?.focus({ preventScroll: true });

const panelOf = (element: Element | null) =>
  element?.closest<HTMLElement>('[data-testid="node-controls"]');
