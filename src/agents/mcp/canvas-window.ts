import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { WorkflowSummary } from '../../../shared/library-documents.ts';
import type { Canvas } from '../../document/store.ts';
import type { Project } from '../../workflow/project.ts';
import type { AgentCanvasTools } from '../canvas-tools.ts';

/** The window as outside agents work in it. All of it is live: the person goes on working as well. */
export interface McpCanvasWindow {
  canvas: Canvas;
  project: Pick<Project, 'save' | 'ensureWorkflowSaved' | 'open' | 'createEmpty'>;
  /** Nothing when nobody is signed in. */
  getAccountId(): string | undefined;
  isMorlyRunning(): boolean;
  /** Whether something is open over the canvas that needs it. */
  isCanvasInUse(): boolean;
  describe(): Promise<AgentCanvasContext>;
  /** The latest first. */
  listProjects(page: { offset: number; limit: number }): Promise<WorkflowSummary[]>;
  /** Tools of its own for each agent: what one calls its nodes is no name for another. */
  createTools(): AgentCanvasTools;
  /** Selects nodes and brings them into view. */
  focusNodes(ids: readonly string[]): void;
}
