import { lookUp } from '../fields.ts';
import type { AgentToolResult } from './run.ts';
import type { AgentToolName } from './tool-names.ts';

/** The error of a call that the person has declined. Stored conversations contain it. */
export const USER_REJECTED = 'User rejected this tool call';

export const isUserRejection = (error = '') => /\buser rejected\b/i.test(error);

/** Whether the person has declined the call. That doesn't count as a failure of the tool. */
export const isUserRejectedResult = ({ ok, error }: Partial<AgentToolResult>) =>
  ok === false && isUserRejection(error);

/** The messages that people see for known tool errors. The first pattern that matches counts. */
const KNOWN_FAILURES: readonly (readonly [RegExp, string])[] = [
  [
    /does not have a readable image|no readable image/i,
    'One of the selected nodes does not have an image to review yet.',
  ],
  [
    /queue input changed/i,
    'The canvas changed before generation started. Review the nodes and generate again.',
  ],
  [
    /could not be saved|failed to save|no workflow to save/i,
    'The canvas changed, but it could not be saved. Try again.',
  ],
  [
    /invalid|validation|could not build operation|unsupported new-agent tool/i,
    'The requested canvas change was invalid. Try asking for the change again.',
  ],
];

/** Without this program, trying again never helps. The reason says how to get it. */
const LACKS_PROGRAM = /\bFFmpeg\b/i;

const ACTIONS: Readonly<Record<AgentToolName, string>> = {
  loadSkill: 'prepare guidance',
  read_image: 'read the image',
  analyze_video: 'analyze the video',
  updateVideoProjectState: 'save video continuity',
  reviewGeneratedTake: 'review the generated take',
  createNodes: 'create the nodes',
  updateNodes: 'update the nodes',
  connectNodes: 'connect the nodes',
  disconnectNodes: 'remove the connection',
  deleteNodes: 'delete the nodes',
  readImageNodes: 'review the images',
  queueNodes: 'start generation',
};

export function sanitizeToolError(toolName: string, error: string) {
  if (LACKS_PROGRAM.test(error)) return error;
  const known = KNOWN_FAILURES.find(([pattern]) => pattern.test(error));
  const action = lookUp(ACTIONS, toolName) ?? 'update the canvas';
  return known?.[1] ?? `Morly couldn't ${action}. Try again.`;
}
