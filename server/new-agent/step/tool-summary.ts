/*
 * Condenses a tool result into a short text by testing its fields in a fixed order, where the
 * first that is filled decides. `learn` in tool-evidence.ts stores the text among the latest
 * summaries.
 */
import type {
  AgentToolCall,
  AgentToolResult,
  AppliedNodeControls,
} from '../../../shared/agent/run.ts';
import { countWithNoun } from '../../../shared/count.ts';

/** One line about a tool's result, which the assistant reads in later steps and runs. */
export function summarizeToolResult(call: AgentToolCall, result: AgentToolResult) {
  const { toolName } = call;
  // Failures leave first, so fields of a failed result are never described as done.
  if (!result.ok) return result.error || `${toolName} failed`;
  const { loadedSkill, projectState, review, queuedNodeIds, images } = result;
  if (loadedSkill?.id) return `loaded skill ${loadedSkill.id}`;
  if (projectState?.projectId) return `updated project state ${projectState.projectId}`;
  if (review) return `recorded take review for ${review.nodeId}`;

  const created = Object.entries(result.createdNodeIds ?? {});
  if (created.length) {
    const names = created.map(([clientRef, nodeId]) => `${clientRef}=${nodeId}`).join(', ');
    const controls = (result.appliedNodeControls ?? []).map(describeControls).join(', ');
    // Two nodes give "created still=frame, clip=clip"; the controls follow after a semicolon only
    // if there are some.
    return `created ${names}${controls && `; ${controls}`}`;
  }
  if (queuedNodeIds?.length) return `queued ${queuedNodeIds.join(', ')}`;
  if (images?.length) return `read ${countWithNoun(images.length, 'image node')}`;
  return call.summary || `${toolName} completed`;
}

/**
 * Empty parts vanish: a Video node with model veo, duration 4 and shape 16:9 reads "Video veo 4s
 * 16:9".
 */
const describeControls = (controls: AppliedNodeControls) =>
  [
    controls.type || 'node',
    controls.videoModel || controls.imageModel,
    controls.videoDuration && `${controls.videoDuration}s`,
    controls.aspectRatio,
  ]
    .filter(Boolean)
    .join(' ');
