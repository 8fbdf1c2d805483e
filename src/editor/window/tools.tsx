import {
  Crop,
  Expand,
  ImageUpscale,
  type LucideIcon,
  Pencil,
  Scissors,
  SlidersHorizontal,
} from 'lucide-react';
import type { ComponentType } from 'react';
import { AdjustmentsPanel } from '../adjust/AdjustmentsPanel.tsx';
import { OutpaintControls } from '../ai/OutpaintControls.tsx';
import { OutpaintFrame } from '../ai/OutpaintFrame.tsx';
import { RemoveBackgroundControls } from '../ai/RemoveBackgroundControls.tsx';
import { UpscaleComparison } from '../ai/UpscaleComparison.tsx';
import { UpscaleControls } from '../ai/UpscaleControls.tsx';
import { CropControls } from '../crop/CropControls.tsx';
import { CropOverlay } from '../crop/CropOverlay.tsx';
import { DoodleControls } from '../doodle/DoodleControls.tsx';
import { DoodleGrips } from '../doodle/DoodleGrips.tsx';
import { DoodleLayer } from '../doodle/DoodleLayer.tsx';
import type { EditorToolId } from '../model/edit-session.ts';
import { PreviewCanvas } from '../render/PreviewCanvas.tsx';

interface EditorTool {
  id: EditorToolId;
  label: string;
  icon: LucideIcon;
  /** The controls below the picture. */
  Panel: ComponentType;
  /** Drawn over the visible part of the picture. */
  Overlay?: ComponentType;
  /** Drawn over the picture, and not cut off at its edge. */
  Grips?: ComponentType;
  /** Drawn in place of the picture. */
  Instead?: ComponentType;
}

export const EDITOR_TOOLS: readonly EditorTool[] = [
  { id: 'crop', label: 'Crop', icon: Crop, Panel: CropControls, Overlay: CropOverlay },
  {
    id: 'doodle',
    label: 'Doodle',
    icon: Pencil,
    Panel: DoodleControls,
    Grips: DoodleGrips,
  },
  { id: 'adjustments', label: 'Adjust', icon: SlidersHorizontal, Panel: AdjustmentsPanel },
  {
    id: 'upscale',
    label: 'Upscale',
    icon: ImageUpscale,
    Panel: UpscaleControls,
    Instead: UpscaleComparison,
  },
  {
    id: 'outpaint',
    label: 'Outpaint',
    icon: Expand,
    Panel: OutpaintControls,
    Instead: OutpaintFrame,
  },
  {
    id: 'remove-background',
    label: 'Remove BG',
    icon: Scissors,
    Panel: RemoveBackgroundControls,
  },
];

/**
 * The layers that are drawn with every tool, the lowest one first. They have the size of the picture at
 * 100 % and are turned, mirrored and enlarged with it.
 */
export const PICTURE_LAYERS: readonly ComponentType[] = [PreviewCanvas, DoodleLayer];
