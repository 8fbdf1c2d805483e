/*
 * Chooses the mark for a provider's id: a drawing from `MARKS` first, then the caller's fallback
 * or a general icon of boxes. The drawings are SVG source text, which `DrawnMark` gets as a
 * string.
 */
import fal from '@lobehub/icons-static-svg/icons/fal.svg?raw';
import google from '@lobehub/icons-static-svg/icons/google-color.svg?raw';
import openai from '@lobehub/icons-static-svg/icons/openai.svg?raw';
import openrouter from '@lobehub/icons-static-svg/icons/openrouter.svg?raw';
import pika from '@lobehub/icons-static-svg/icons/pika.svg?raw';
import xai from '@lobehub/icons-static-svg/icons/xai.svg?raw';
import { Boxes } from 'lucide-react';
import type { ReactNode } from 'react';
import { DrawnMark } from './drawn-mark.tsx';

/** Drawn here, since the icon set has no logo for Kie. */
const kie = `<svg width="1em" height="1em" viewBox="0 0 24 24">
  <linearGradient id="kie-mark" x2="0" y2="1">
    <stop stop-color="#0EA5E9" /><stop offset="1" stop-color="#1D4ED8" />
  </linearGradient>
  <path fill="url(#kie-mark)" d="M4 3h5v7l6-7h6l-8 9 8 9h-6l-6-7v7H4z" />
</svg>`;

/**
 * The variable names are the ids that `provider` is looked up by, so renaming an import changes
 * which provider finds its logo. A map also finds nothing for inherited names such as
 * `constructor`.
 */
const MARKS = new Map(Object.entries({ fal, google, kie, openai, openrouter, pika, xai }));

/** The logo of a provider. */
export function ProviderMark({
  provider,
  size = 18,
  fallback,
}: {
  provider: string;
  size?: number;
  /**
   * Ignored for `runware`, which gets the boxes even if a fallback is passed. `size` isn't applied
   * to it.
   */
  fallback?: ReactNode;
}) {
  const drawing = MARKS.get(provider);
  if (drawing) return <DrawnMark drawing={drawing} size={size} />;
  // The icon set has no logo for Runware.
  return provider === 'runware' || !fallback ? <Boxes size={size} aria-hidden /> : fallback;
}
