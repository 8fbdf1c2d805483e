import { type ReactNode, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useView } from '../editor-context.tsx';
import styles from './stage.module.css';

interface PictureSpaceProps {
  /** Of the frame, and of what is turned in it. */
  testIds?: readonly [frame: string, content: string];
  isHidden?: boolean;
  /** Only what lies in it can be pressed. */
  isOpen?: boolean;
  children: ReactNode;
}

/**
 * The picture in its frame. What lies in it has the size of the picture at 100 % and is turned, mirrored
 * and enlarged with the picture.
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

/** A picture at 270° that is turned on to 0° doesn't spin back all the way. */
function useShortestTurn(angle: number) {
  const shown = useRef(angle);
  shown.current += ((((angle - shown.current + 180) % 360) + 360) % 360) - 180;
  return shown.current;
}
