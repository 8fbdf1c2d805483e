import type { ImageToolResult } from '../../../shared/image-tool-answers.ts';
import type { Payload } from '../../../shared/ipc-contracts.ts';
import { showNote } from '../../ui/alerts.tsx';
import { type Editor, perEditor } from '../editor-context.tsx';
import { loadEditImage } from '../model/edit-image.ts';
import type { AiToolId } from '../model/edit-session.ts';
import { callImageTool } from './image-tools.ts';
import { withTimeout } from './with-timeout.ts';

export const IMAGE_TOOL_TIMEOUT_MS = 120_000;
const NO_IMAGE = 'The image operation returned an invalid image.';
const CAME_LATE = 'The picture came after all. You find it in the history.';

export interface Wish {
  imageDataUrl: string;
  targetAspectRatio?: string;
  prompt?: string;
}

interface Order {
  answer: Promise<ImageToolResult>;
  isAwaited: boolean;
}

/** What was ordered and has not come back to the editor, by all that was asked for. */
const ordersOf = perEditor(() => new Map<string, Order>());

function startOrder(editor: Editor, key: string, tool: AiToolId, request: Payload<AiToolId>) {
  const order: Order = { answer: callImageTool(tool, request), isAwaited: true };
  ordersOf(editor).set(key, order);
  order.answer.then(
    () => !order.isAwaited && tellItCame(editor),
    () => ordersOf(editor).delete(key),
  );
  return order;
}

/**
 * Whoever gave up waiting orders the same again. That is the same order, still under way or done by
 * now, and is not paid for twice.
 */
export async function orderPicture(editor: Editor, tool: AiToolId, wish: Wish, idToken: string) {
  const orders = ordersOf(editor);
  const key = JSON.stringify([tool, wish]);
  const order = orders.get(key) ?? startOrder(editor, key, tool, { ...wish, idToken });
  order.isAwaited = true;
  try {
    const tooLong = 'The image operation took too long. Try again in a moment.';
    const { imageDataUrl } = await withTimeout(order.answer, IMAGE_TOOL_TIMEOUT_MS, tooLong);
    orders.delete(key);
    if (!imageDataUrl?.startsWith('data:image/')) throw new Error(NO_IMAGE);
    await loadEditImage(imageDataUrl).catch((cause) => {
      throw new Error(NO_IMAGE, { cause });
    });
    return imageDataUrl;
  } finally {
    order.isAwaited = false;
  }
}

function tellItCame({ session }: Editor) {
  session.store.setState({ error: CAME_LATE });
  showNote(CAME_LATE);
}
