import { COMMON_ASPECT_RATIOS } from '../catalog/common.ts';
import type { WorkflowNode } from '../workflow-node.ts';

const DECIMAL = String.raw`\d+(?:\.\d+)?|\.\d+`;
const RATIO = new RegExp(`^(${DECIMAL})[:/](${DECIMAL})$`);

/** The width divided by the height of a text such as "16:9" or "16/9". Undefined for other texts. */
export function parseAspectRatioLabel(text: string | undefined) {
  const match = RATIO.exec(text?.trim() ?? '');
  if (!match) return undefined;
  const [width, height] = [Number(match[1]), Number(match[2])];
  return width > 0 && height > 0 ? width / height : undefined;
}

export const getRequestedAspectRatio = (node: WorkflowNode) =>
  parseAspectRatioLabel(node.aspectRatio);

/** The nearest common aspect ratio, such as "16:9" for "1920/1088". */
export function nearestAspectLabel(ratio: string | undefined) {
  const wanted = parseAspectRatioLabel(ratio);
  if (!wanted) return '16:9';
  const distance = (label: string) => Math.abs((parseAspectRatioLabel(label) as number) - wanted);
  return COMMON_ASPECT_RATIOS.reduce((best, label) =>
    distance(label) < distance(best) ? label : best,
  );
}

/** The shortest form of an aspect ratio, such as "16/9" for 1920 by 1080. */
export function formatAspectRatio(width: number, height: number) {
  const [w, h] = [Math.round(width), Math.round(height)];
  if (!(w > 0 && h > 0 && Number.isFinite(w * h))) return undefined;
  const shared = greatestCommonDivisor(w, h);
  return `${w / shared}/${h / shared}`;
}

const greatestCommonDivisor = (a: number, b: number): number =>
  b === 0 ? a : greatestCommonDivisor(b, a % b);
