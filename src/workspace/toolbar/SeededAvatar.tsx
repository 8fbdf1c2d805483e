import { type CSSProperties, useMemo } from 'react';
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
  const url = useMemo(() => paintAvatar(seed, pattern), [seed, pattern]);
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
      <img
        src={url}
        alt=""
        draggable={false}
        style={{ display: 'block', width: '100%', height: '100%', filter: blur || undefined }}
      />
    </span>
  );
}

/** The address of a finished picture. A canvas on the page would slow down each frame of the window. */
function paintAvatar(seed: Seed, pattern: 'mesh' | 'dither') {
  const canvas = document.createElement('canvas');
  canvas.width = PAINTED_SIZE;
  canvas.height = PAINTED_SIZE;
  const draw = pattern === 'dither' ? drawDitherAvatar : drawMeshAvatar;
  const brush = canvas.getContext('2d');
  if (brush) draw(brush, seed, PAINTED_SIZE);
  return canvas.toDataURL();
}
