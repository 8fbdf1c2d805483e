import { type CSSProperties, useLayoutEffect, useRef } from 'react';
import { drawDitherAvatar, drawMeshAvatar, type Seed } from './paint-avatar.ts';

const PAINTED_SIZE = 256;

interface SeededAvatarProps {
  seed: Seed;
  size?: number;
  pattern?: 'mesh' | 'dither';
  radius?: number | string;
  className?: string;
  style?: CSSProperties;
}

/** A generated picture for an account without a photo. The same seed always gives the same picture. */
export function SeededAvatar({
  seed,
  size = 32,
  pattern = 'mesh',
  radius = '50%',
  className,
  style,
}: SeededAvatarProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useLayoutEffect(() => {
    const brush = canvas.current?.getContext('2d');
    if (!brush) return;
    brush.clearRect(0, 0, PAINTED_SIZE, PAINTED_SIZE);
    const draw = pattern === 'dither' ? drawDitherAvatar : drawMeshAvatar;
    draw(brush, seed, PAINTED_SIZE);
  }, [seed, pattern]);
  const blur = pattern === 'mesh' && `blur(${Math.max(1, Math.round(size * 0.06))}px)`;
  return (
    <span
      className={className}
      style={{
        display: 'inline-block',
        width: size,
        height: size,
        overflow: 'hidden',
        borderRadius: radius,
        ...style,
      }}
      aria-hidden
    >
      <canvas
        ref={canvas}
        width={PAINTED_SIZE}
        height={PAINTED_SIZE}
        style={{ display: 'block', width: '100%', height: '100%', filter: blur || undefined }}
      />
    </span>
  );
}
