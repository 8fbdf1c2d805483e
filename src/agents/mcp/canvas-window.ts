import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { WorkflowSummary } from '../../../shared/library-documents.ts';
import type { Canvas } from '../../document/store.ts';
import type { Project } from '../../workflow/project.ts';
import type { AgentCanvasTools } from '../canvas-tools.ts';

/** The parts of the window that outside agents use, while the person goes on working. */
export interface McpCanvasWindow {
  canvas: Canvas;
  project: Pick<Project, 'save' | 'ensureWorkflowSaved' | 'open' | 'createEmpty'>;
  /** Undefined when nobody is signed in. */
  getAccountId(): string | undefined;
  isMorlyRunning(): boolean;
  /** Whether something is open that depends on the current canvas, such as the picture editor. */
  isCanvasInUse(): boolean;
  isPersonWriting(): boolean;
  describe(): Promise<AgentCanvasContext>;
  /** The latest project comes first. */
  listProjects(page: { offset: number; limit: number }): Promise<WorkflowSummary[]>;
  /** Creates tools for one agent. Each agent has its own names for nodes. */
  createTools(): AgentCanvasTools;
  /** Selects nodes and brings them into view. */
  focusNodes(ids: readonly string[]): void;
}
