/** Positions are parts of the picture as it was before any turn; lengths are parts of its longer side. */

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
  /** Its points are the finished curve. */
  flattened?: boolean;
}

export interface DoodleText {
  id: string;
  kind: 'text';
  text: string;
  /** Its middle. */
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
  /** Written on a mirrored picture, where it is to be read all the same. */
  isMirrored?: boolean;
}

export type DoodleObject = DoodleStroke | DoodleText;
