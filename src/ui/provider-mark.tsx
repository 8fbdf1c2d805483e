import fal from '@lobehub/icons-static-svg/icons/fal.svg?raw';
import google from '@lobehub/icons-static-svg/icons/google-color.svg?raw';
import openai from '@lobehub/icons-static-svg/icons/openai.svg?raw';
import xai from '@lobehub/icons-static-svg/icons/xai.svg?raw';
import { Boxes } from 'lucide-react';
import type { ReactNode } from 'react';
import { DrawnMark } from './drawn-mark.tsx';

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
  return drawing ? <DrawnMark drawing={drawing} size={size} /> : fallback;
}
