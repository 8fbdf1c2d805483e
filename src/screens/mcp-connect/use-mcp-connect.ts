/*
 * Gives a component the state of the MCP connection together with the actions that change it. In
 * the desktop shell it loads the host state once on mount; elsewhere nothing is loaded and busy
 * starts out undefined. Copying, installing the skill, replacing the token and switching a
 * supported agent go through run, which owns the busy, error and status fields, so an action just
 * returns its success text or throws. Calls that change the host answer with a whole new state,
 * which replaces the old one.
 */
import { useEffect, useState } from 'react';
import { messageOf } from '../../../shared/failure.ts';
import type {
  McpAgentStatus,
  McpClientId,
  McpConnection,
  McpHostState,
} from '../../../shared/mcp/types.ts';
import { callShell } from '../../backend/shell.ts';
import { copyTextToClipboard } from '../../ui/copy-text-to-clipboard.ts';

const RESTART_HINT_MS = 10_000;

export type McpConnect = ReturnType<typeof useMcpConnect>;

/** The state of the connection for outside agents, and the actions that change it, one at a time. */
export function useMcpConnect() {
  // The presence of window.morlavex decides whether there is a shell to call.
  const isDesktop = window.morlavex !== undefined;
  const [state, setState] = useState<McpHostState>();
  // Starts as 'load' on desktop, so the first render already counts as busy, before the effect has
  // run. An agent's id stands for a change to that agent.
  const [busy, setBusy] = useState<'load' | 'copy' | 'skill' | 'token' | McpClientId | undefined>(
    isDesktop ? 'load' : undefined,
  );
  const [error, setError] = useState('');
  const [status, setStatus] = useState('');
  const [isRestartDue, setRestartDue] = useState(false);

  useEffect(() => {
    if (!isDesktop) return;
    // The rejection handler turns a failure into a normal result, so the second then clears busy
    // in both cases.
    callShell('mcp-state')
      .then(setState, (failure) => setError(messageOf(failure)))
      .then(() => setBusy(undefined));
  }, [isDesktop]);

  useEffect(() => {
    // The flag lowers itself after ten seconds, and the cleanup cancels the timer if the component
    // goes away first.
    if (!isRestartDue) return;
    const timer = setTimeout(() => setRestartDue(false), RESTART_HINT_MS);
    return () => clearTimeout(timer);
  }, [isRestartDue]);

  /** Runs an action and shows the text that it returns, or its error. */
  async function run(action: NonNullable<typeof busy>, act: () => Promise<string>) {
    setBusy(action);
    setError('');
    setStatus('');
    try {
      setStatus(await act());
    } catch (failure) {
      setError(messageOf(failure));
    }
    // Reached after success and failure alike, because the catch swallows the error. Callers
    // therefore never see a rejection from act.
    setBusy(undefined);
  }

  return {
    isDesktop,
    state,
    agents: state?.agents ?? [],
    busy,
    isReady: Boolean(state?.running && state.url && state.token),
    error: error || state?.error || '',
    status,
    isRestartDue,

    copyConfig: (connection: McpConnection) =>
      run('copy', async () => {
        await copyTextToClipboard(writeConfig(connection));
        return 'MCP configuration copied. Keep its access token private.';
      }),

    installSkill: () =>
      run('skill', async () => {
        await callShell('mcp-install-skill');
        setRestartDue(true);
        return 'Agent skill installed. Reload your agent’s skills to use it.';
      }),

    replaceToken: (onReplaced: () => void) =>
      run('token', async () => {
        const next = await callShell('mcp-rotate-token');
        // The new state is stored before the agents are checked, because the old token is already
        // replaced even when some agents could not be updated. Throwing afterwards just selects
        // the error text over the success text.
        setState(next);
        onReplaced();
        const failed = next.agents.filter((agent) => agent.error).map(({ name }) => name);
        if (failed.length > 0) {
          throw new Error(`Token replaced. Review setup for ${failed.join(', ')}.`);
        }
        return 'Token replaced and selected agents updated. Copy a new config for manual connections.';
      }),

    setAgent({ id, name, supported, detail }: McpAgentStatus, enabled: boolean) {
      // An unsupported agent is refused without a shell call. It bypasses run, so it has to clear
      // the old status itself.
      if (!supported) {
        setStatus('');
        setError(
          detail || `Automatic setup is not available for ${name}. Use the raw MCP configuration.`,
        );
        return;
      }
      run(id, async () => {
        const next = await callShell('mcp-set-agent', { id, enabled });
        setState(next);
        // The call can succeed while the agent's own entry reports an error, so that entry decides
        // the outcome. The restart hint is raised for enabling, not for removal.
        const trouble = next.agents.find((agent) => agent.id === id)?.error;
        if (trouble) throw new Error(trouble);
        if (!enabled) return `Morlavex removed from ${name}.`;
        setRestartDue(true);
        return `${name} configured. Restart the agent to connect.`;
      });
    },
  };
}

/** The configuration as JSON, in the form that most agents read. */
function writeConfig({ url, token }: McpConnection) {
  // With the token abc the header becomes "Authorization": "Bearer abc", nested under
  // mcpServers.Morlavex beside the url.
  const headers = { Authorization: `Bearer ${token}` };
  return JSON.stringify({ mcpServers: { Morlavex: { type: 'http', url, headers } } }, null, 2);
}
