import fal from '@lobehub/icons-static-svg/icons/fal.svg?raw';
import google from '@lobehub/icons-static-svg/icons/google-color.svg?raw';
import openai from '@lobehub/icons-static-svg/icons/openai.svg?raw';
import xai from '@lobehub/icons-static-svg/icons/xai.svg?raw';
import { Boxes } from 'lucide-react';
import type { ReactNode } from 'react';

const MARKS = new Map(Object.entries({ fal, google, openai, xai }));

/** An outside provider's own mark. */
export function ProviderMark({
  provider,
  size = 18,
  fallback = <Boxes size={size} aria-hidden />,
}: {
  provider: string;
  size?: number;
  fallback?: ReactNode;
}) {
  const drawing = MARKS.get(provider);
  if (!drawing) return fallback;
  return (
    <span
      aria-hidden
      style={{ display: 'inline-flex', flex: 'none', fontSize: size }}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: our own build put these files here.
      dangerouslySetInnerHTML={{ __html: drawing.replace(/<title>.*?<\/title>/, '') }}
    />
  );
}
