/*
 * Gathers what the MCP bridge can ask of this window into one object: the document, the project,
 * the assistant's state and a few actions. The hook hands it to the bridge together with isOpen.
 */
import { buildAgentCanvasContextPayload, createTools, isPersonWriting } from '../agents/index.ts';
import type { McpCanvasWindow } from '../agents/mcp/canvas-window.ts';
import { useMcpCanvasBridge } from '../agents/mcp/use-mcp-canvas-bridge.ts';
import { assistant } from '../assistant/assistant.ts';
import { callShell } from '../backend/shell.ts';
import { selectAndShowNodes } from '../canvas/view/focus.ts';
import { canvas } from '../document/store.ts';
import { useOpenView } from '../ui/open-view.ts';
import { project } from '../workflow/index.ts';

/**
 * Built once for the module, so each render passes the same object. Its getters read their stores
 * when called and therefore give current values.
 */
const canvasWindow: McpCanvasWindow = {
  canvas,
  project,
  getAccountId: () => project.store.getState().accountId,
  isMorlyRunning: () => assistant.store.getState().isRunning,
  isCanvasInUse: () => useOpenView.getState().editedPicture !== undefined,
  isPersonWriting,
  describe: buildAgentCanvasContextPayload,
  listProjects: (page) => callShell('recent-workflows', page),
  createTools,
  focusNodes: selectAndShowNodes,
};

/** Lets agents outside the application work on the open canvas. */
export const useOutsideAgents = (isOpen: boolean) => useMcpCanvasBridge(canvasWindow, isOpen);
