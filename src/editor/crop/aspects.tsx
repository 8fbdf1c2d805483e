/*
 * Lists the aspect ratios on offer and gives each its text and icon. The outpaint list is the crop
 * list without "free", so a preset added to the crop list appears in both.
 */
import { Frame, Image, RectangleHorizontal, RectangleVertical, Square } from 'lucide-react';
import type { CropAspect } from '../model/crop-rect.ts';

export interface AspectPreset {
  value: CropAspect;
  label: string;
}

/**
 * The value stays the key and the label is for reading: "16:9" is shown as "16 : 9".
 */
const ratio = (value: CropAspect): AspectPreset => ({ value, label: value.replace(':', ' : ') });

export const CROP_ASPECT_PRESETS: readonly AspectPreset[] = [
  { value: 'free', label: 'Free' },
  { value: 'original', label: 'Original' },
  { value: '1:1', label: 'Square' },
  ...['9:16', '16:9', '4:5', '5:4', '3:4', '4:3', '2:3', '3:2', '3:1', '21:9', '4:1'].map(ratio),
  ...['5:7', '7:5', '1:2', '2:1'].map(ratio),
];

export const OUTPAINT_ASPECT_PRESETS = CROP_ASPECT_PRESETS.filter(({ value }) => value !== 'free');

/** The text for an aspect ratio: the ratio itself, or a name such as "Original". */
export const aspectText = (aspect: CropAspect) =>
  aspect.includes(':')
    ? aspect
    : (CROP_ASPECT_PRESETS.find(({ value }) => value === aspect)?.label ?? aspect);

const OWN_ICONS: Record<string, typeof Frame> = { free: Frame, original: Image, '1:1': Square };

export function AspectIcon({ aspect, size }: { aspect: CropAspect; size: number }) {
  // "4:5" gives 4 and 5, so the upright icon. A name such as "original" gives NaN and the default
  // 1, which is why names need an entry in OWN_ICONS.
  const [width = 1, height = 1] = aspect.split(':').map(Number);
  const Icon = OWN_ICONS[aspect] ?? (height > width ? RectangleVertical : RectangleHorizontal);
  return <Icon size={size} aria-hidden />;
}
