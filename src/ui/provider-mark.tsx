import fal from '@lobehub/icons-static-svg/icons/fal.svg?raw';
import google from '@lobehub/icons-static-svg/icons/google-color.svg?raw';
import openai from '@lobehub/icons-static-svg/icons/openai.svg?raw';
import xai from '@lobehub/icons-static-svg/icons/xai.svg?raw';
import { Boxes } from 'lucide-react';

const MARKS = new Map(Object.entries({ fal, google, openai, xai }));

/** An outside provider's own mark. */
export function ProviderMark({ provider, size = 18 }: { provider: string; size?: number }) {
  const drawing = MARKS.get(provider);
  if (!drawing) return <Boxes size={size} aria-hidden />;
  return (
    <span
      aria-hidden
      style={{ display: 'inline-flex', flex: 'none', fontSize: size }}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: our own build put these files here.
      dangerouslySetInnerHTML={{ __html: drawing.replace(/<title>.*?<\/title>/, '') }}
    />
  );
}
