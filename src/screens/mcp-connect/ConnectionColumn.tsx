/*
 * Shows what the connection is for, the buttons for manual setup, the latest message and the
 * foldable connection details. This component owns the two flags that fold things, because they
 * also decide what is hidden above: open details replace the introduction, and the question about
 * the token replaces the manual setup.
 */
import { Copy } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../ui/button.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { ConnectionDetails } from './ConnectionDetails.tsx';
import styles from './mcp-connect.module.css';
import { RestartHint } from './RestartHint.tsx';
import type { McpConnect } from './use-mcp-connect.ts';

interface ConnectionColumnProps {
  /**
   * The same object that the agent list gets, so an action started there disables the buttons
   * here.
   */
  connect: McpConnect;
  /** The id of the sentence that describes the window, for screen readers. */
  purposeId: string;
}

/**
 * The introduction is hidden and not removed, so the id that the window refers to stays in the
 * document and goes on describing it. Copying needs a ready connection, while installing the skill
 * needs just the desktop application. The error and status paragraphs stay mounted for screen
 * readers, and the status is blank while there is an error.
 */
export function ConnectionColumn({ connect, purposeId }: ConnectionColumnProps) {
  const { isDesktop, state, busy, isReady, error, status, isRestartDue } = connect;
  const [isDetailed, setDetailed] = useState(false);
  const [isReplacing, setReplacing] = useState(false);
  return (
    <section className={styles.connection} aria-label="Connection">
      <div className={styles.purpose} hidden={isDetailed}>
        <h3 className={styles.promise}>
          Your canvas, <em>connected.</em>
        </h3>
        <p id={purposeId} className={styles.hint}>
          {isDesktop
            ? 'Create images, generate videos, and build canvas workflows with your agent.'
            : 'Open the Morlavex desktop app to connect your agents.'}
        </p>
      </div>
      <div className={styles.manual} hidden={isReplacing}>
        <h3 className={styles.heading}>Manual setup</h3>
        <p className={styles.hint}>
          Paste the MCP config into an agent that supports custom servers.
        </p>
        <Button
          testId="mcp-connect-copy"
          className={styles.first}
          icon={busy === 'copy' ? <Spinner size={13} /> : <Copy size={13} aria-hidden />}
          disabled={busy !== undefined || !isReady}
          onClick={() => state && connect.copyConfig(state)}
        >
          Copy MCP config
        </Button>
        <Button
          testId="mcp-connect-install-skill"
          className={styles.second}
          icon={busy === 'skill' && <Spinner size={13} />}
          disabled={busy !== undefined || !isDesktop}
          onClick={connect.installSkill}
        >
          Install agent skill
        </Button>
      </div>
      <div className={styles.feedback}>
        <p role="alert" data-testid="mcp-connect-error">
          {error}
        </p>
        <p role="status" data-testid="mcp-connect-status">
          {error ? '' : status}
        </p>
      </div>
      {isDesktop && <RestartHint isShown={isRestartDue} />}
      <ConnectionDetails
        connect={connect}
        isOpen={isDetailed}
        isReplacing={isReplacing}
        onOpenChange={(isOpen) => {
          // Both flags change together. If the details closed with the question still open, the
          // manual setup would stay hidden with nothing in view to bring it back.
          setDetailed(isOpen);
          setReplacing(false);
        }}
        onReplacingChange={setReplacing}
      />
    </section>
  );
}
