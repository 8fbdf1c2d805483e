/*
 * Follows the practice canvas, the menus, the open views and the assistant, and completes the
 * current step once its result is there. Each relevant change requests a check, and a check reads
 * all the state afresh instead of relying on what has changed. It also prepares the nodes of the
 * lesson by selecting them, giving them the described model and noting their ids. The returned
 * function ends all of this and has to be called when the watching stops.
 */
import { changedSettings, type ModelSettings } from '../../../shared/generation-settings.ts';
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import { chooseModel, withNewChoice } from '../../../shared/models/node-choice.ts';
import {
  MORLAVEX_IMAGE_LITE_MODEL,
  MORLAVEX_VIDEO_OMNI_MODEL,
} from '../../../shared/morlavex-managed-models.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { assistant } from '../../assistant/assistant.ts';
import { useOpenMenu } from '../../canvas/activity/menu-store.ts';
import { pointOutConnection } from '../../canvas/view/focus.ts';
import { canvas } from '../../document/store.ts';
import { blockGeneration } from '../../queue/generation-gate.ts';
import { closeChat, useOpenView } from '../../ui/open-view.ts';
import { TUTORIAL_EXAMPLE_PROMPTS, type TutorialStepId } from '../quickstart.ts';
import type { TutorialGuide } from '../tutorial.ts';
import { keepInSight } from './keep-in-sight.ts';
import { findTutorialNodes } from './tutorial-nodes.ts';

const ORBIT_SECONDS = 5;
type Step = TutorialStepId | null;
const STEPS_ABOUT_PICTURE: readonly Step[] = [
  'image_prompt_filled',
  'image_result_applied',
  'video_connector_opened',
  'video_node_connected',
];
const STEPS_ABOUT_CLIP: readonly Step[] = [
  'video_inputs_reviewed',
  'video_prompt_filled',
  'video_result_applied',
];

/** Completes the steps that the person takes on the canvas and not with a button of the card. */
export function watchTutorialSteps(guide: TutorialGuide) {
  let isDue = false;
  let seenStep: TutorialStepId | null = null;
  let taughtId: string | undefined;

  /** Checks once after several changes, and not in the middle of a change. */
  function lookSoon() {
    if (isDue) return;
    isDue = true;
    // Changes made in one synchronous run lead to a single check. The flag is cleared before the
    // check because the check itself changes the stores, and those changes must be able to request
    // another one.
    queueMicrotask(() => {
      isDue = false;
      look();
    });
  }

  function look() {
    const { record } = guide.store.getState();
    const { status, currentStepId } = record.state;
    // Outside the practice canvas there is no step, so nothing completes there. Coming back counts
    // as reaching the step anew.
    const step = status === 'in_progress' && guide.isPracticing() ? currentStepId : null;
    const isNew = step !== seenStep;
    seenStep = step;
    const { image, video, orbit } = findTutorialNodes(canvas.getState().nodes, record);
    // Only the two prompt steps hand a node to the gate. For other steps, and for null, the lookup
    // gives undefined, which replaces the node passed before.
    blockGeneration(
      { image_prompt_filled: image?.id, video_prompt_filled: video?.id }[step as string],
    );
    const { selectedNodeIds } = canvas.getState();
    const taught = STEPS_ABOUT_PICTURE.includes(step)
      ? image
      : STEPS_ABOUT_CLIP.includes(step)
        ? video
        : undefined;
    // Kept outside this function because keepInSight asks for the node at times of its own.
    taughtId = taught?.id;
    // Selects the node of this step, so that its settings are visible.
    if (isNew && taught && selectedNodeIds.length === 0) canvas.select([taught.id]);
    const done = () => step && guide.completeTutorialStep(step);
    switch (step) {
      case 'image_node_created':
        if (!image) return;
        giveModel(image, MORLAVEX_IMAGE_LITE_MODEL.id);
        // From now on findTutorialNodes prefers this node to other images, as long as it exists.
        guide.noteNodes({ tutorialImageNodeId: image.id });
        return done();
      case 'image_result_applied':
        return image?.status === 'success' && done();
      case 'video_connector_opened': {
        const { menu } = useOpenMenu.getState();
        const isOpened =
          menu?.kind === 'node-connector' &&
          menu.side === 'right' &&
          menu.nodeIds.some((id) => id === image?.id);
        // Drawing the line by hand skips this step.
        return (isOpened || video) && done();
      }
      case 'video_node_connected':
        if (!image || !video) return;
        giveModel(video, MORLAVEX_VIDEO_OMNI_MODEL.id);
        guide.noteNodes({ tutorialVideoNodeId: video.id });
        done();
        return afterTwoFrames(() => pointOutConnection({ parentId: image.id, childId: video.id }));
      case 'video_result_applied':
        return video?.status === 'success' && done();
      case 'morly_opened':
        // If the chat is already open when the step begins, the first check closes it. The closing
        // causes a second check, which stops here. Only when the person opens the chat again does
        // the step complete.
        if (!useOpenView.getState().isChatOpen) return;
        // This step teaches opening the assistant, so it is closed first.
        return isNew ? closeChat() : done();
      case 'morly_nodes_created_and_connected': {
        // A fitting node isn't enough: the assistant must also have completed a createNodes call.
        if (!orbit || !hasMorlyCreatedNodes()) return;
        giveModel(orbit, MORLAVEX_VIDEO_OMNI_MODEL.id, { videoDuration: ORBIT_SECONDS });
        // The step stays open until the prompt equals the example, apart from spaces at its ends.
        return orbit.prompt.trim() === TUTORIAL_EXAMPLE_PROMPTS.orbit && done();
      }
    }
  }

  const ends = [
    keepInSight(() => (taughtId ? canvas.getNode(taughtId) : undefined)),
    guide.store.subscribe(lookSoon),
    canvas.subscribe(({ nodes, workflowId }, before) => {
      // Other canvas changes, such as a new selection, don't request a check.
      if (nodes !== before.nodes || workflowId !== before.workflowId) lookSoon();
    }),
    useOpenMenu.subscribe(lookSoon),
    useOpenView.subscribe(lookSoon),
    assistant.store.subscribe(({ toolCards }, before) => {
      if (toolCards !== before.toolCards) lookSoon();
    }),
  ];
  // The state may already fulfil the step, and then no change would come to start the first check.
  lookSoon();
  return () => {
    for (const end of ends) end();
    blockGeneration(undefined);
  };
}

/** Gives the node the model that the lesson describes. */
function giveModel(node: WorkflowNode, modelId: string, settings: ModelSettings = {}) {
  // A patch changes the nodes and so causes another check. Without this return, a step that stays
  // open would patch its node again and again.
  if (getNodeModelId(node) === modelId && !changedSettings(node, settings)) return;
  const model = { model: modelId, ...chooseModel(node, modelId, node.parentIds.length) };
  // The settings are worked out for the node as it will be with the new model, and they win over
  // those that came with the model.
  const patch = { ...model, ...withNewChoice({ ...node, ...model }, settings) };
  canvas.changeWithoutUndo({ kind: 'patch', id: node.id, patch });
}

const hasMorlyCreatedNodes = () =>
  assistant.store
    .getState()
    .toolCards.some(
      ({ toolCall, status }) => toolCall.toolName === 'createNodes' && status === 'completed',
    );

/**
 * The second callback runs one frame after the first, which gives the browser a chance to draw the
 * changed canvas before the work starts.
 */
const afterTwoFrames = (work: () => void) =>
  requestAnimationFrame(() => requestAnimationFrame(work));
