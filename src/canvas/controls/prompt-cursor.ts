let awaited: string | undefined;

/** For a node that was just added: its panel opens with the cursor in the prompt. */
export const requestPromptFocus = (nodeId: string) => {
  awaited = nodeId;
};

export function takePromptFocusRequest(nodeId: string) {
  const isMeant = awaited === nodeId;
  awaited = undefined;
  return isMeant;
}

/** Puts the cursor into the prompt or link field of the node that contains this element. */
export const focusPrompt = (element: Element | null) =>
  element
    ?.closest('[data-testid="canvas-node"]')
    ?.querySelector<HTMLElement>(
      '[data-testid="node-prompt-input"], [data-testid="link-url-input"]',
    )
    ?.focus({ preventScroll: true });
