import { useOpenMenu } from '../activity/menu-store.ts';
import { useCanvasPendingMedia } from '../activity/pending-media.ts';
import { useBlueprintPlacing } from '../blueprints/placing.ts';

/**
 * Whether no upload, no blueprint that is being placed and no open menu waits for something on the
 * canvas.
 */
export function useIsCanvasAtRest() {
  const isAwaited = useCanvasPendingMedia().length > 0;
  const isInHand = useBlueprintPlacing(({ blueprint }) => blueprint !== undefined);
  const isChoosing = useOpenMenu(({ menu }) => menu !== undefined);
  return !isAwaited && !isInHand && !isChoosing;
}
