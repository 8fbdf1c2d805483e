import { Failure } from '../../shared/failure.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import {
  assistantTools,
  buildAgentCanvasContextPayload,
  tellAgentsWhatIsSeen,
} from '../agents/index.ts';
import { forgetWithAccount } from '../backend/kept-for-account.ts';
import { fetchLocalBackend, openLocalBackendEventSource } from '../backend/local-backend.ts';
import {
  followFromHere,
  followNodes,
  isInSight,
  revealNewNodes,
  revealNodes,
} from '../canvas/view/focus.ts';
import { whatIsSeen } from '../canvas/view/put-on-canvas.ts';
import { canvas } from '../document/store.ts';
import { mayHaveAgreed } from '../session/agreement.ts';
import { getSignInIdToken, USAGE_EVENT } from '../session/index.ts';
import { showNote } from '../ui/alerts.tsx';
import { playSuccessCue } from '../ui/sounds/ui-cues.ts';
import { ensureWorkflowSaved, project } from '../workflow/index.ts';
import { readStoredAgentModel } from './agent-models.ts';
import { placeUsedAttachments } from './attached-cards.ts';
import { getModelTags } from './model-tags.ts';
import { detachFromProject } from './run/draft.ts';
import type { CanvasAccess } from './run/environment.ts';
import { createAssistant } from './run/index.ts';

function openProject() {
  const { workflowId, openings } = canvas.getState();
  return workflowId === undefined ? undefined : { workflowId, openings };
}

/** Moves the view for what the latest message has led to, until the person moves it. */
let follow = followFromHere();

const canvasAccess: CanvasAccess = {
  openProject,
  async ensureProjectSaved() {
    await ensureWorkflowSaved();
    const saved = openProject();
    if (saved) return saved;
    throw new Failure('Failed to save canvas before starting chat');
  },
  describe: buildAgentCanvasContextPayload,
  noteShownCanvas(context, attachedIds) {
    follow = followFromHere();
    assistantTools.noteShownCanvas(context, attachedIds);
  },
  async executeToolCall(call, origin) {
    const attachments = assistant.store.getState().messages.flatMap((said) => said.attachments);
    const latestIds = assistantTools.getRecentlyCreatedNodeIds();
    const place = { ...origin, latestIds };
    const placedIds = await placeUsedAttachments(call, attachments, place);
    const result = await assistantTools.executeToolCall(call, origin);
    if (result.ok && PLACING_TOOLS.includes(call.toolName)) showNewNodes(followNodes, placedIds);
    // Changing the prompt of a finished clip makes a copy of it, which is then shown.
    else if (Object.keys(result.createdNodeIds ?? {}).length > 0) showNewNodes(revealNewNodes);
    else follow(() => showOrderedNodes(canvas.getNodes(result.queuedNodeIds ?? [])));
    return result;
  },
  reviewCall: assistantTools.reviewCall,
  findConcernedNodes: assistantTools.findConcernedNodes,
  restoreClientRefs: assistantTools.restoreClientRefs,
  recallToolCall: assistantTools.recallToolCall,
  async saveChange() {
    if (canvas.hasUnsavedChanges() && !(await project.save())) {
      throw new Failure('Workflow save was rejected');
    }
  },
};

tellAgentsWhatIsSeen(whatIsSeen);

const PLACING_TOOLS = ['createNodes', 'connectNodes'];

/**
 * Moves the view to new nodes. They stay selected until the person selects something else; then the view
 * stays.
 */
function showNewNodes(
  show: (nodes: readonly WorkflowNode[]) => void,
  inputIds: readonly string[] = [],
) {
  const { selectedNodeIds } = canvas.getState();
  const ids = assistantTools.getRecentlyCreatedNodeIds();
  if (!ids.every((id) => selectedNodeIds.includes(id))) return;
  show(canvas.getNodes([...inputIds, ...ids]));
  follow = followFromHere();
}

/** Shows the card that is being made, or several if none of them is in sight. */
function showOrderedNodes(nodes: readonly WorkflowNode[]) {
  const isSeen = nodes.length !== 1 && nodes.some((node) => isInSight([node]));
  if (nodes.length > 0 && !isSeen) revealNodes(nodes);
}

/** The assistant of this window. */
export const assistant = createAssistant(
  {
    fetch: fetchLocalBackend,
    openEventSource: openLocalBackendEventSource,
    getIdToken: getSignInIdToken,
    mustBringSignIn: !window.morlavex,
    hasAgreed: mayHaveAgreed,
    modelTags: getModelTags,
    storage: localStorage,
    canvasAccess,
    onRunCompleted() {
      playSuccessCue();
      window.dispatchEvent(new Event(USAGE_EVENT));
    },
  },
  { modelName: readStoredAgentModel() },
);

const STOPPED =
  'Morly has stopped, since its project was left. What is being made still arrives; ask it only for what is missing.';

// A first save only gives the canvas its id. Another project is another opening of the canvas.
canvas.subscribe((state, before) => {
  if (state.openings === before.openings) return;
  if (state.workflowId !== before.workflowId) detachFromProject();
  const isStopped = assistant.leaveProject();
  const isSignedIn = project.store.getState().accountId !== undefined;
  if (isStopped && isSignedIn) showNote(STOPPED);
});

forgetWithAccount(() => {
  assistant.leaveProject();
  // Nobody else has allowed it to delete and to spend without asking.
  assistant.store.setState({ toolPermissionMode: 'request', dazoRedaring: false });
});
