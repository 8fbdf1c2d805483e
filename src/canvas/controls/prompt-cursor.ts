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

/** Puts the cursor into the prompt, or the link, of the node that the element belongs to. */
export const focusPrompt = (element: Element | null) =>
  element
    ?.closest('[data-testid="canvas-node"]')
    ?.querySelector<HTMLElement>(
      '[data-testid="node-prompt-input"], [data-testid="link-url-input"]',
    )
    ?.focus({ preventScroll: true });
