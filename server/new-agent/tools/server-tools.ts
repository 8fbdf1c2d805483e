import { join } from 'node:path';
import type { AgentToolCall, AgentToolResult } from '../../../shared/agent/run.ts';
import type { ServerToolName } from '../../../shared/agent/tool-names.ts';
import { type Fields, fieldsOf, lookUp, textOf } from '../../../shared/fields.ts';
import {
  type ImageVariation,
  isVideoNode,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import type { GenerationJobs } from '../../db/generation-jobs.ts';
import { documentPath, readDocument } from '../../services/library/document-folder.ts';
import { requireAgentDataConsent } from '../../services/providers/managed-provider-credentials.ts';
import type { ManagedModelOptions } from '../model/index.ts';
import { loadTrustedSkillById, type TrustedSkill } from '../prompt/skills.ts';
import type { WorkflowAgentStates } from '../state/workflow-agent-state.ts';
import { analyzeVideo, readImage } from './perception.ts';
import { makeModelTakeReview, recordTakeWithoutModel, type TakeToReview } from './take-review.ts';

/** The caller of a tool: a run of the assistant or an outside agent. */
interface ToolCaller {
  /** The canvas that the tool works on. */
  workflowId: string;
  /** The canvas for which results are recorded, if it is a different one. */
  stateWorkflowId?: string;
  runId: string;
  conversationId?: string;
  userMessageOrder?: number;
  modelOptions?: ManagedModelOptions;
}

type ServerToolCall = Pick<AgentToolCall, 'toolCallId' | 'toolName' | 'input'>;
/** The result of a tool, without the fields that all results have. */
type Outcome = Omit<AgentToolResult, 'ok' | 'toolCallId' | 'toolName'>;

/** The tools that the backend runs. Their inputs have already been checked. */
export function createServerTools({
  libraryDir,
  states,
  jobs,
}: {
  libraryDir: string;
  jobs: Pick<GenerationJobs, 'listGenerationJobsForNode'>;
  states: Pick<
    WorkflowAgentStates,
    'recordLoadedSkill' | 'recordTakeReview' | 'upsertVideoProjectState'
  >;
}) {
  type Tool = (caller: ToolCaller, input: Fields, toolCallId: string) => Promise<Outcome>;
  const tools: Record<ServerToolName, Tool> = {
    async loadSkill(caller, input, toolCallId) {
      const skill = loadTrustedSkillById(textOf(input.skillId));
      const { id } = skill;
      const how = { runId: caller.runId, toolCallId, reason: input.reason };
      states.recordLoadedSkill(stateIdOf(caller), id, how);
      const summary = `loaded trusted skill ${id}`;
      return { loadedSkill: compactSkill(skill), loadedSkillIds: [id], summary };
    },

    async read_image(caller, { nodeId, imageUrl, prompt }) {
      const options = await agreedOptions(caller);
      const url = textOf(imageUrl) || findMedia(caller.workflowId, nodeId, pictureOf);
      if (!url) throw new Error('Could not resolve image media for this node.');
      const perceived = await readImage(url, textOf(prompt), options);
      return { ...perceived, summary: withNode('read image', nodeId) };
    },

    async analyze_video(caller, { nodeId, videoUrl, prompt }) {
      const options = await agreedOptions(caller);
      const url =
        textOf(videoUrl) || findMedia(caller.workflowId, nodeId, (node) => node?.resultUrl);
      if (!url) throw new Error('Could not resolve video media for this node.');
      const perceived = await analyzeVideo(url, textOf(prompt), options);
      return { ...perceived, summary: withNode('analyzed video', nodeId) };
    },

    async updateVideoProjectState(caller, { projectId: givenId, capsule, reason }, toolCallId) {
      const projectId = textOf(givenId);
      const { videoProjects } = states.upsertVideoProjectState(stateIdOf(caller), projectId, {
        ...fieldsOf(capsule),
        lastUpdatedByRunId: caller.runId,
        lastUpdatedByToolCallId: toolCallId,
        reason,
      });
      const summary = `updated video project state ${projectId}`;
      return { projectId, projectState: videoProjects[projectId], summary };
    },

    async reviewGeneratedTake(caller, input, toolCallId) {
      const given = input as unknown as TakeToReview;
      // Without an address, the assistant has already looked at the take itself. Another review
      // would cost money and overrule it.
      const review = given.resultUrl
        ? await makeModelTakeReview(given, await agreedOptions(caller))
        : recordTakeWithoutModel({
            ...given,
            resultUrl: findMedia(caller.workflowId, given.nodeId, mediaOf),
          });
      caller.modelOptions?.signal?.throwIfAborted();
      const source = { sourceRunId: caller.runId, sourceToolCallId: toolCallId };
      const state = states.recordTakeReview(stateIdOf(caller), { ...review, ...source });
      const stored = { ...state.takeReviews.at(-1) };
      return { review: stored, summary: `recorded take review for ${given.nodeId}` };
    },
  };

  /**
   * The address of a node's media. The window saves the canvas a little after a generation ends, so
   * the generation itself is checked first.
   */
  function findMedia(
    workflowId: string,
    nodeId: unknown,
    pick: (node: WorkflowNode | undefined) => string | undefined,
  ) {
    const { nodes, updatedAt } = readCanvas(workflowId) ?? {};
    const savedAt = textOf(updatedAt);
    const [newest] = jobs
      .listGenerationJobsForNode(workflowId, textOf(nodeId))
      .filter(({ status, completedAt = '' }) => status === 'succeeded' && completedAt > savedAt)
      .sort((a, b) => (a.completedAt! < b.completedAt! ? 1 : -1));
    if (newest?.resultUrl) return newest.resultUrl;
    const known = Array.isArray(nodes) ? (nodes as WorkflowNode[]) : [];
    return pick(known.find(({ id }) => id === nodeId));
  }

  function readCanvas(workflowId: string) {
    const path = documentPath(join(libraryDir, 'workflows'), workflowId);
    try {
      return path ? readDocument(path) : undefined;
    } catch (error) {
      console.warn('[New Agent] could not read the canvas:', error);
      return undefined;
    }
  }

  /** Runs one tool. Throws when it fails or the run is stopped. */
  return async function executeServerNewAgentTool(
    caller: ToolCaller,
    { toolCallId, toolName, input }: ServerToolCall,
  ): Promise<AgentToolResult> {
    const call = { toolCallId, toolName };
    const run = lookUp(tools, toolName);
    if (!run) {
      const error = `Unsupported server-executed new-agent tool: ${toolName}`;
      return { ok: false, ...call, error };
    }
    const { signal } = caller.modelOptions ?? {};
    signal?.throwIfAborted();
    const outcome = await run(caller, fieldsOf(input), toolCallId);
    signal?.throwIfAborted();
    return { ok: true, ...call, ...outcome };
  };
}

const stateIdOf = ({ stateWorkflowId, workflowId }: ToolCaller) => stateWorkflowId || workflowId;

const withNode = (done: string, nodeId: unknown) =>
  [done, textOf(nodeId)].filter(Boolean).join(' ');

/** The node's result: its video, or else the picture that it shows. */
const mediaOf = (node: WorkflowNode | undefined) =>
  node && isVideoNode(node) ? node.resultUrl : pictureOf(node);

/**
 * The picture that the node shows: a chosen frame, or the current one of several. Of a clip, it is the
 * last frame.
 */
function pictureOf(node: WorkflowNode | undefined) {
  if (node?.lastFrame && isVideoNode(node)) return node.lastFrame;
  const { selectedVideoFrameUrl, imageVariations = [], carouselIndex = 0 } = node ?? {};
  const { resultUrls, resultUrl, lastFrame } = node ?? {};
  // Failed variations have a position here, but not among the results.
  const isThere = ({ status, url }: ImageVariation) => status === 'success' && url;
  const variation =
    imageVariations.slice(carouselIndex, carouselIndex + 1).find(isThere) ??
    imageVariations.find(isThere);
  return (
    selectedVideoFrameUrl || variation?.url || resultUrls?.[carouselIndex] || resultUrl || lastFrame
  );
}

/** The options for a model call. Throws if the user hasn't accepted that media are sent. */
async function agreedOptions(caller: ToolCaller): Promise<ManagedModelOptions> {
  const { modelOptions = {}, conversationId, runId, userMessageOrder } = caller;
  const { idToken, timezone, signal } = modelOptions;
  await requireAgentDataConsent({ idToken, timezone, signal });
  return {
    ...modelOptions,
    captureAgentData: true,
    userMessageOrder,
    chatId: conversationId,
    generationId: runId,
  };
}

/** The parts of a skill that the model needs. */
function compactSkill(skill: TrustedSkill) {
  const { id, category, version, description, instructions, references } = skill;
  return { id, category, version, description, instructions, references };
}
