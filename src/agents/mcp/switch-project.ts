/*
 * Saves the open project, creates a new one if asked, and opens the target. The checks build on
 * each other: `checkIdle` looks for ongoing work, `checkSaved` adds that nothing is unsaved, and
 * `mayLeave` turns that into a yes or no for `project.open`. Failures up to the first `checkSaved`
 * are thrown, while later ones become an outcome that can still name a project already created.
 */
import { Failure, messageOf } from '../../../shared/failure.ts';
import type { McpOutcome } from '../../../shared/mcp/types.ts';
import { isNodeAtWork } from '../../../shared/workflow-node.ts';
import type { McpCanvasWindow } from './canvas-window.ts';

interface ProjectSwitch {
  toolName: 'createProject' | 'openProject';
  /**
   * Holds `title` for createProject and `projectId` for openProject. The values are of unknown
   * type, so they are converted to strings.
   */
  input: Record<string, unknown>;
  /** The id of the open project. */
  workflowId: string;
  /** Throws when the account or the canvas has changed since the request. */
  check(): void;
}

/** Opens another project for an agent. The current one is saved first, and must not be in use. */
export async function switchProject(
  window: McpCanvasWindow,
  { toolName, input, workflowId, check }: ProjectSwitch,
): Promise<McpOutcome> {
  const { canvas, project } = window;

  // Runs again after the waits, because a run, a generation or typing can begin during any of
  // them.
  function checkIdle() {
    check();
    if (window.isMorlyRunning()) {
      throw new Failure('Morly is working on this canvas. Wait until its run finishes.');
    }
    if (canvas.getState().nodes.some(isNodeAtWork)) {
      throw new Failure(
        'Canvas generation is active. Wait for completion before switching projects.',
      );
    }
    if (window.isCanvasInUse()) {
      throw new Failure('The user is editing a picture of this canvas. Wait until they finish.');
    }
    if (window.isPersonWriting()) {
      throw new Failure('The user is writing in this project. Wait until they finish.');
    }
  }

  checkIdle();
  const saved = await project.save();
  // The save result is fixed, but unsaved changes are looked up on each call, so an edit made
  // during or after the save stops the switch.
  function checkSaved() {
    checkIdle();
    if (saved?.id === workflowId && !canvas.hasUnsavedChanges()) return;
    throw new Failure(
      'Current project could not be saved or changed while switching. Save it in Morlavex and retry.',
    );
  }
  checkSaved();

  const mayLeave = () => {
    try {
      checkSaved();
      return true;
    } catch {
      return false;
    }
  };
  let createdId: string | undefined;
  try {
    if (toolName === 'createProject') {
      // The check afterwards still expects the old canvas, so creating a project must not open it.
      createdId = await project.createEmpty(String(input.title ?? ''));
      checkSaved();
    }
    const targetId = createdId ?? String(input.projectId ?? '');
    if (!targetId || !(await project.open(targetId, mayLeave))) {
      throw new Failure(
        'Project could not be opened. Check that it exists and the current canvas has not changed.',
      );
    }
    const { title, nodes } = canvas.getState();
    return {
      ok: true,
      projectId: targetId,
      workflowId: targetId,
      title,
      nodeCount: nodes.length,
      ...(createdId && { created: true }),
      opened: true,
    };
  } catch (error) {
    const message = messageOf(error) || 'Project switch failed.';
    // `createdId` is set as soon as creation succeeds, so a failed check or a failed opening after
    // it still reports the new id.
    if (!createdId) return { ok: false, opened: false, error: message };
    return {
      ok: false,
      opened: false,
      created: true,
      projectId: createdId,
      applied: true,
      error: `${message} The project was created; use openProject with its projectId instead of creating it again.`,
    };
  }
}
