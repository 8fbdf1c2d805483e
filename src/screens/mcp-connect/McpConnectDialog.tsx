/*
 * Puts the connection column and the agent list side by side in one window. The dialog makes the
 * id that links the window to its description, and the inner component makes the connect object
 * that both columns share.
 */
import { useId } from 'react';
import { Window, WindowHeader } from '../../ui/window.tsx';
import { AccessHint } from './AccessHint.tsx';
import { AgentList } from './AgentList.tsx';
import { ConnectionColumn } from './ConnectionColumn.tsx';
import styles from './mcp-connect.module.css';
import { useMcpConnect } from './use-mcp-connect.ts';

interface McpConnectDialogProps {
  isOpen: boolean;
  onClose(): void;
}

/** The window for connecting coding agents outside the application to the canvas. */
export function McpConnectDialog({ isOpen, onClose }: McpConnectDialogProps) {
  // Passed down to the sentence in ConnectionColumn, which the window names as its description.
  const purposeId = useId();
  return (
    <Window
      isOpen={isOpen}
      className={styles.panel}
      firstFocus='[data-testid="mcp-connect-close"]'
      aria-describedby={purposeId}
      testId="mcp-connect"
      onClose={onClose}
    >
      <WindowHeader
        caption="Settings"
        title="MCP Connect"
        closeLabel="Close MCP Connect"
        closeTestId="mcp-connect-close"
      >
        <AccessHint />
      </WindowHeader>
      <ConnectionAndAgents purposeId={purposeId} />
    </Window>
  );
}

function ConnectionAndAgents({ purposeId }: { purposeId: string }) {
  // Called once for both columns, so they see the same busy state and errors. It sits inside the
  // window's content, so it runs when that content is rendered.
  const connect = useMcpConnect();
  return (
    <div className={styles.body}>
      <ConnectionColumn connect={connect} purposeId={purposeId} />
      <AgentList connect={connect} />
    </div>
  );
}
