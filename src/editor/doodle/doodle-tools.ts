/*
 * Describes the drawing tools as data: their settings with the values they start with, a table
 * with one entry per tool, and the colours on offer. A tool's cursor is computed from the current
 * settings and colour, so it can show the real size of the brush or eraser.
 */
import type { DoodleText } from '../model/doodles.ts';
import { brushCursor, eraserCursor, selectCursor, textCursor } from './cursors.ts';

/** The settings of all drawing tools. Sizes are in pixels of the screen. */
export interface DoodleSettings {
  inkSize: number;
  /**
   * Reaches ink strokes only; other strokes store 0.
   */
  velocityResponse: number;
  smoothSize: number;
  /**
   * Reaches strokes of the smooth pen and the background eraser; ink stores 0.
   */
  smoothing: number;
  pointEraserSize: number;
  vectorEraserSize: number;
  /**
   * How far from a stroke a press or a lasso may be and still catch it.
   */
  selectionTolerance: number;
  textSize: DoodleText['size'];
  textFamily: DoodleText['family'];
  textAlign: DoodleText['align'];
  textAutoSize: boolean;
}

export interface DoodleSettingsProps {
  settings: DoodleSettings;
  /**
   * Gets only the fields that change.
   */
  onChange(changed: Partial<DoodleSettings>): void;
}

export const DEFAULT_DOODLE_SETTINGS: DoodleSettings = {
  inkSize: 6,
  velocityResponse: 70,
  smoothSize: 6,
  smoothing: 50,
  pointEraserSize: 14,
  vectorEraserSize: 12,
  selectionTolerance: 12,
  textSize: 'medium',
  textFamily: 'sans',
  textAlign: 'left',
  textAutoSize: true,
};

export type DoodleTool = 'ink' | 'smooth' | 'point-eraser' | 'vector-eraser' | 'select' | 'text';

interface DoodleToolEntry {
  id: DoodleTool;
  label: string;
  tip: string;
  cursor(settings: DoodleSettings, color: string): string;
}

export const DOODLE_TOOLS: readonly DoodleToolEntry[] = [
  {
    id: 'ink',
    label: 'Ink pen',
    tip: 'Ink',
    cursor: ({ inkSize }, color) => brushCursor(color, inkSize),
  },
  {
    id: 'smooth',
    label: 'Pen',
    tip: 'Pen',
    cursor: ({ smoothSize }, color) => brushCursor(color, smoothSize),
  },
  {
    id: 'point-eraser',
    label: 'Point eraser',
    tip: 'Eraser',
    cursor: ({ pointEraserSize }) => eraserCursor(pointEraserSize),
  },
  {
    id: 'vector-eraser',
    label: 'Vector eraser',
    tip: 'Vector erase',
    cursor: ({ vectorEraserSize }) => eraserCursor(vectorEraserSize),
  },
  { id: 'select', label: 'Select', tip: 'Select', cursor: () => selectCursor },
  { id: 'text', label: 'Text', tip: 'Text', cursor: () => textCursor },
];

/**
 * The first entry is the colour that a new editor starts with.
 */
export const DOODLE_COLORS = [
  { label: 'White', value: '#f5f5f4' },
  { label: 'Black', value: '#111111' },
  { label: 'Red', value: '#ef4444' },
  { label: 'Yellow', value: '#facc15' },
  { label: 'Blue', value: '#3b82f6' },
] as const;
/**
 * Hex digits mean the same in upper and lower case.
 */
export const isSameColor = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();
export const DEFAULT_CUSTOM_DOODLE_COLOR = '#f59e0b';
