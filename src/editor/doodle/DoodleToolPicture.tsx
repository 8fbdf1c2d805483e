/*
 * Draws each tool as a small SVG, looked up by the tool's name. Only the two pens show the chosen
 * ink, while the other pictures ignore it. The outer SVG sets a thin dark outline that its shapes
 * inherit unless they set a stroke of their own.
 */
import type { ReactNode } from 'react';
import type { DoodleTool } from './doodle-tools.ts';

interface ToolPictureProps {
  tool: DoodleTool;
  /** The colour of the ink. */
  color: string;
}

/**
 * Centred in the 40 units of the view box: 11 on the left, 18 wide, 11 on the right.
 */
const BODY = { x: 11, width: 18, rx: 2 };

/** A picture of a drawing tool with its tip up. */
export const DoodleToolPicture = ({ tool, color }: ToolPictureProps) => (
  <svg viewBox="0 0 40 78" stroke="rgb(0 0 0 / 35%)" strokeWidth=".7" aria-hidden>
    {PICTURES[tool](color)}
  </svg>
);

/**
 * The record type requires a picture for each tool. It may stand below the component because it is
 * read only when that renders.
 */
const PICTURES: Record<DoodleTool, (color: string) => ReactNode> = {
  // The ink shows twice, on the nib and on the band around the body. The body runs from 26 to 82,
  // past the 78 units of the view box, so its lower end lies outside the picture and the pen seems
  // to go on.
  ink: (color) => (
    <>
      <path d="M17 12l2-7q1-2 2 0l2 7z" fill={color} />
      <path d="M15 12h10l4 14H11z" fill="#d4d4d8" />
      <rect {...BODY} y="26" height="56" fill="#3f3f46" />
      <rect x="11" y="34" width="18" height="6" fill={color} />
      <rect x="14" y="26" width="3" height="56" fill="#fff" opacity=".14" />
    </>
  ),
  // The same plan with a finer tip and a paler body, with ink on the tip and on a narrow band.
  smooth: (color) => (
    <>
      <path d="M19.4 4h1.2l1.4 9h-4z" fill={color} />
      <path d="M18 13h4l5 15H13z" fill="#a1a1aa" />
      <rect x="13" y="28" width="14" height="54" rx="2" fill="#e4e4e7" />
      <rect x="13" y="44" width="14" height="3" fill={color} />
      <rect x="23" y="28" width="2" height="54" fill="#000" opacity=".12" />
    </>
  ),
  'point-eraser': () => (
    <>
      <path d="M11 16q0-8 9-8t9 8v18H11z" fill="#f9a8b4" />
      <path d="M14 16q0-5 4-6v24h-4z" fill="#fff" opacity=".35" />
      <rect x="10" y="34" width="20" height="48" fill="#3b82f6" />
      <rect x="10" y="40" width="20" height="5" fill="#fff" />
    </>
  ),
  'vector-eraser': () => (
    <>
      <path d="M11 22L25 8q4 0 4 4v22H11z" fill="#fafafa" />
      <path d="M11 22L25 8q4 0 4 4L11 30z" fill="#d4d4d8" />
      <rect x="10" y="34" width="20" height="48" fill="#52525b" />
      <path
        d="M13 60q4-8 7 0t7 0"
        fill="none"
        stroke="#fff"
        strokeWidth="2"
        strokeLinecap="round"
      />
    </>
  ),
  // A dashed loop with a tail, and a knot where they meet. Loop and tail need `fill` none, as SVG
  // shapes are otherwise filled with black.
  select: () => (
    <>
      <ellipse
        cx={20}
        cy={24}
        rx={13}
        ry={11}
        fill={'none'}
        stroke={'#60a5fa'}
        strokeWidth={2.5}
        strokeDasharray={'5 4'}
      />
      <path
        d="M20 35q-6 8 0 14t0 14"
        fill={'none'}
        stroke={'#60a5fa'}
        strokeWidth={2.5}
        strokeLinecap={'round'}
      />
      <circle cx="20" cy="36" r="3.5" fill="#60a5fa" />
    </>
  ),
  // `currentColor` takes the text colour of the surrounding page, so the letter follows the
  // interface and not the ink.
  text: () => (
    <path
      d="M9 22v-6h22v6M20 16v34M14 50h12"
      fill={'none'}
      stroke={'currentColor'}
      strokeWidth={3.5}
      strokeLinecap={'round'}
      strokeLinejoin={'round'}
    />
  ),
};
