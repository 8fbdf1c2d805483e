import { usePlacing } from '../blueprints/placing.ts';
import { useOpenMenu } from '../menus/menu-store.ts';
import { useAwaitedMedia } from '../uploads/coming-media.ts';

/** Nothing is on its way to the canvas, in hand or being chosen. */
export function useIsCanvasAtRest() {
  const isAwaited = useAwaitedMedia().length > 0;
  const isInHand = usePlacing(({ blueprint }) => blueprint !== undefined);
  const isChoosing = useOpenMenu(({ menu }) => menu !== undefined);
  return !isAwaited && !isInHand && !isChoosing;
}
