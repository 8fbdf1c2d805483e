/*
 * Lists the agents with a switch for each, or a sentence that tells why there are none. All data
 * and actions come from the connect object that the parent passes in; nothing is stored here.
 * Flipping a switch calls setAgent, and the row changes when connect brings new agent data.
 */
import { useId } from 'react';
import { MCP_CLIENTS, type McpAgentStatus } from '../../../shared/mcp/types.ts';
import { useKeptFocus } from '../../ui/kept-focus.ts';
import { Spinner } from '../../ui/spinner.tsx';
import switches from '../../ui/switch.module.css';
import unseen from '../../ui/unseen.module.css';
import { McpAgentIcon } from './McpAgentIcon.tsx';
import styles from './mcp-connect.module.css';
import { RestartHint } from './RestartHint.tsx';
import type { McpConnect } from './use-mcp-connect.ts';

export function AgentList({ connect }: { connect: McpConnect }) {
  const { isDesktop, agents, busy, isReady, isRestartDue } = connect;
  // Counts by status, while the switch of a row follows the installed flag. An agent that is
  // installed but reports an error is therefore switched on without being counted.
  const configured = agents.filter(({ status }) => status === 'installed').length;
  return (
    <section className={styles.agents} aria-label="Agents">
      <header>
        <div>
          <h3 className={styles.heading}>Choose your agents</h3>
          <p className={styles.hint}>Turn on an agent to add Morlavex.</p>
        </div>
        {isDesktop && (
          <p className={styles.count} data-testid="mcp-connect-count">
            <b>{configured}</b> / {agents.length || MCP_CLIENTS.length}
            <span className={unseen.unseen}> agents are on</span>
          </p>
        )}
      </header>
      {agents.length > 0 ? (
        <div className={styles.grid}>
          {agents.map((agent) => (
            <AgentRow
              key={agent.id}
              agent={agent}
              isUpdating={busy === agent.id}
              isDisabled={busy !== undefined || !isReady}
              onChange={(enabled) => connect.setAgent(agent, enabled)}
            />
          ))}
        </div>
      ) : (
        <p className={styles.none} data-testid="mcp-connect-no-agents">
          {busy === 'load' && <Spinner size={14} />}
          {whyThereAreNone(connect)}
        </p>
      )}
      {isDesktop && <RestartHint isShown={isRestartDue} />}
    </section>
  );
}

/**
 * The order matters: outside the desktop application the advice to open it comes first, whatever
 * busy says. An empty list that is neither of these cases nor loading is reported as a failed
 * load.
 */
function whyThereAreNone({ isDesktop, busy }: McpConnect) {
  if (!isDesktop) return 'Open Morlavex desktop to manage local agent connections.';
  if (busy === 'load') return 'Loading agent connections…';
  return 'Agent connections could not be loaded. Reopen this panel to try again.';
}

/**
 * The Record type asks for words for each status, so a new one doesn't compile until it is named
 * here.
 */
const STATUS_WORDS: Record<McpAgentStatus['status'], string> = {
  installed: 'Configured',
  error: 'Needs attention',
  unavailable: 'Manual setup',
  not_installed: 'Not configured',
};

interface AgentRowProps {
  agent: McpAgentStatus;
  /**
   * Whether the running action concerns this very agent. It changes the words of the row.
   */
  isUpdating: boolean;
  /**
   * True during any action, also one for another agent, and until the connection is ready. One
   * busy value is shared, so all switches are locked together.
   */
  isDisabled: boolean;
  onChange(enabled: boolean): void;
}

/**
 * A single row. The label wraps everything, so a click on the icon or name flips the switch too.
 * The checkbox is controlled by the installed flag: it doesn't move on the click itself but once
 * the agent data says so, and a change that fails leaves it where it was.
 */
function AgentRow({ agent, isUpdating, isDisabled, onChange }: AgentRowProps) {
  const { id, name, installed, status, error, detail, configPath } = agent;
  const statusId = useId();
  // For these two statuses the short words aren't enough, so the error or detail is added to the
  // text that describes the switch. The tooltip holds the same, but can't be relied on by screen
  // readers.
  const needsAttention = status === 'error' || status === 'unavailable';
  return (
    <label
      className={styles.agent}
      title={error || detail || configPath}
      data-status={status}
      data-testid={`mcp-connect-agent-${id}`}
    >
      <McpAgentIcon id={id} />
      <span>
        {name}
        <small id={statusId}>
          {isUpdating ? 'Updating…' : STATUS_WORDS[status]}
          {needsAttention && (
            <span className={unseen.unseen}>
              . {error || detail || 'Select to see setup details.'}
            </span>
          )}
        </small>
      </span>
      <input
        type="checkbox"
        // biome-ignore lint/a11y/useAriaPropsForRole: browsers tell whether a checkbox is on.
        role="switch"
        className={switches.switch}
        aria-label={name}
        aria-describedby={statusId}
        {...useKeptFocus<HTMLInputElement>({ disabled: isDisabled })}
        checked={installed}
        data-testid={`mcp-connect-switch-${id}`}
        onChange={({ target }) => onChange(target.checked)}
      />
    </label>
  );
}
