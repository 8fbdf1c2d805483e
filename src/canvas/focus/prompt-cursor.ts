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

/** Goes on at the end of a text. */
export function writeOn(field: HTMLTextAreaElement) {
  field.setSelectionRange(field.value.length, field.value.length);
  field.focus({ preventScroll: true });
}

const FIELDS = ['node-prompt-input', 'link-url-input', 'text-node-input'];

/** Puts the cursor into the prompt, the link or the text of the node that contains this element. */
export const focusPrompt = (element: Element | null | undefined) =>
  element
    ?.closest('[data-testid="canvas-node"]')
    ?.querySelector<HTMLElement>(FIELDS.map((field) => `[data-testid="${field}"]`).join())
    ?.focus({ preventScroll: true });
