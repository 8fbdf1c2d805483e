/**
 * The types of Pi's own modules, as far as the extension uses them. Pi provides the modules at run
 * time.
 */
declare module '@earendil-works/pi-tui' {
  export class Text {
    constructor(text?: string, paddingX?: number, paddingY?: number);
  }
}

declare module '@earendil-works/pi-coding-agent' {
  interface Context {
    ui: { notify(message: string, type?: 'info' | 'warning' | 'error'): void };
    /**
     * May be undefined, in which case the extension makes up a random id for the conversation.
     */
    sessionManager: { getSessionId(): string | undefined };
  }

  interface ToolResult {
    content: object[];
    /**
     * Not typed further here. The extension stores its summary in it in execute and reads it back
     * in renderResult.
     */
    details?: unknown;
  }

  export interface ExtensionAPI {
    on(
      event: 'session_start' | 'session_tree' | 'session_shutdown',
      handler: (event: unknown, context: Context) => unknown,
    ): void;
    registerCommand(
      name: string,
      command: {
        description: string;
        handler(args: string, context: Context): Promise<void>;
      },
    ): void;
    registerTool(tool: {
      name: string;
      label: string;
      description: string;
      parameters: object;
      /**
       * The extension rejects this promise when a tool fails. The signal may be missing, and then
       * only a disconnection or the time limit ends the call.
       */
      execute(
        toolCallId: string,
        input: Record<string, unknown>,
        signal: AbortSignal | undefined,
      ): Promise<ToolResult>;
      renderResult(result: ToolResult, options: { expanded: boolean }): object;
    }): void;
    getActiveTools(): string[];
    /**
     * The extension passes the full list of names, including those of other tools that should stay
     * active, not just its changes.
     */
    setActiveTools(names: string[]): void;
  }
}
