import { type ReactNode, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useView } from './editor-context.tsx';
import styles from './window/stage.module.css';

interface PictureSpaceProps {
  /** The test ids of the frame and of the turned content in it. */
  testIds?: readonly [frame: string, content: string];
  isHidden?: boolean;
  /** Lets presses through, except on the children. */
  isOpen?: boolean;
  children: ReactNode;
}

/**
 * The frame of the picture. Its children have the size of the picture at 100 % and are turned, mirrored
 * and enlarged with it.
 */
export function PictureSpace({ testIds, isHidden, isOpen, children }: PictureSpaceProps) {
  const { frame, frameOffset, frameScale, displaySize, coverScale, angle, mirror } = useView(
    useShallow(({ frame, frameOffset, frameScale, displaySize, coverScale, angle, mirror }) => ({
      frame,
      frameOffset,
      frameScale,
      displaySize,
      coverScale,
      angle,
      mirror,
    })),
  );
  const turn = useShortestTurn(angle);
  return (
    <div
      className={styles.surface}
      data-testid={testIds?.[0]}
      data-hidden={isHidden || undefined}
      data-open={isOpen || undefined}
      style={{
        ...frame,
        transform: `translate(${frameOffset.x}px, ${frameOffset.y}px) scale(${frameScale})`,
      }}
    >
      <div
        className={styles.content}
        data-testid={testIds?.[1]}
        style={{
          ...displaySize,
          transform: `rotate(${turn}deg) scale(${coverScale * mirror.x}, ${coverScale * mirror.y})`,
        }}
      >
        {children}
      </div>
    </div>
  );
}

/**
 * The angle without jumps: from 270° the picture goes on to 360° and doesn't turn all the way back to
 * 0°.
 */
function useShortestTurn(angle: number) {
  const shown = useRef(angle);
  shown.current += ((((angle - shown.current + 180) % 360) + 360) % 360) - 180;
  return shown.current;
}
