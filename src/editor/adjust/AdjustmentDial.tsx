/*
 * Draws an adjustment as an icon inside a ring whose background is a conic gradient. The gradient
 * is computed apart from the component, from the range, the value and the selection alone, so it
 * can be tested as plain text.
 */
import {
  Aperture,
  Blend,
  CircleDot,
  Contrast,
  Diamond,
  Droplet,
  Focus,
  Grip,
  type LucideIcon,
  Moon,
  Rainbow,
  Sparkles,
  Sun,
  Sunrise,
  Thermometer,
  Triangle,
} from 'lucide-react';
import { clamp } from '../../../shared/clamp.ts';
import type { ImageAdjustmentId } from '../../../shared/image-edit-effects.ts';
import styles from './adjustment-dial.module.css';

/**
 * The Record type demands an icon for each id, so an adjustment added without one fails the type
 * check.
 */
const ICONS: Record<ImageAdjustmentId, LucideIcon> = {
  exposure: Aperture,
  brilliance: Sparkles,
  highlights: Sunrise,
  shadows: Moon,
  contrast: Contrast,
  brightness: Sun,
  'black-point': CircleDot,
  saturation: Droplet,
  vibrance: Rainbow,
  warmth: Thermometer,
  tint: Blend,
  sharpness: Triangle,
  definition: Diamond,
  'noise-reduction': Grip,
  vignette: Focus,
};

interface AdjustmentDialProps {
  definition: { id: ImageAdjustmentId; min: number; max: number; defaultValue: number };
  value: number;
  selected: boolean;
}

/** The icon of an adjustment in a ring that shows its value. */
export function AdjustmentDial({ definition, value, selected }: AdjustmentDialProps) {
  const Icon = ICONS[definition.id];
  return (
    <span
      className={styles.dial}
      data-selected={selected}
      data-lowered={value < definition.defaultValue}
    >
      <span className={styles.ring} style={{ background: ringOf(definition, value, selected) }} />
      <Icon size={20} strokeWidth={1.7} aria-hidden />
    </span>
  );
}

/**
 * The ring's gradient. It fills from the top: clockwise for a raised value, the other way for a lowered
 * one.
 */
export function ringOf(
  { min, max, defaultValue }: Omit<AdjustmentDialProps['definition'], 'id'>,
  value: number,
  selected: boolean,
) {
  const isRaised = value >= defaultValue;
  // Each side of the default has its own scale, so either limit fills the whole ring even where
  // the default isn't in the middle.
  const span = isRaised ? max - defaultValue : defaultValue - min;
  // A default that lies on the limit makes the span 0. The arc is then 0 too, instead of the NaN
  // that 0 / 0 would give.
  const arc = span && 360 * clamp(Math.abs(value - defaultValue) / span, 0, 1);
  const track = selected ? 'rgba(0,0,0,.18)' : 'rgba(255,255,255,.18)';
  const lowered = selected ? 'rgba(0,0,0,.9)' : 'rgba(255,255,255,.95)';
  // A stop at 0 after a larger one is moved up to it, which gives a hard edge.
  return isRaised
    ? `conic-gradient(#ffd60a ${arc}deg, ${track} 0)`
    : `conic-gradient(${track} ${360 - arc}deg, ${lowered} 0)`;
}
