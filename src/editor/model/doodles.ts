/**
 * A point of a stroke. Positions are shares of the unturned picture's width and height; `width` is a
 * share of its longer side.
 */

export interface PenPoint {
  x: number;
  y: number;
  time: number;
  pressure: number;
  width: number;
}

export interface DoodleStroke {
  id: string;
  kind: 'stroke';
  brush: 'ink' | 'smooth';
  color: string;
  size: number;
  smoothing: number;
  velocityResponse: number;
  points: readonly PenPoint[];
  /** Set when the points are those of the finished curve, which is then drawn with straight lines. */
  flattened?: boolean;
}

export interface DoodleText {
  id: string;
  kind: 'text';
  text: string;
  /** The middle of the text's box. */
  x: number;
  y: number;
  width: number;
  height: number;
  rotation: number;
  color: string;
  fontSize: number;
  size: 'small' | 'medium' | 'large' | 'extra-large';
  family: 'handwriting' | 'sans' | 'serif' | 'mono';
  align: 'left' | 'center' | 'right';
  autoSize: boolean;
  /** Set when the text was written on a mirrored picture, so that it can be read there. */
  isMirrored?: boolean;
}

export type DoodleObject = DoodleStroke | DoodleText;
