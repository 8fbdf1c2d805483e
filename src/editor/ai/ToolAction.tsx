/*
 * Renders the button that starts an AI tool, with the note on payment beneath it. Whether it can
 * be pressed follows from the state of the edit and from the `disabled` of the surrounding panel,
 * and a press hands the editor and the tool to the function that runs it.
 */
import { type ReactNode, useId } from 'react';
import { MORLAVEX_PAYS } from '../../../shared/morlavex-managed-models.ts';
import { Button } from '../../ui/button.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { useEdit, useEditor } from '../editor-context.tsx';
import type { AiToolId } from '../model/edit-session.ts';
import styles from './ai-panels.module.css';
import { runImageTool } from './run-image-tool.ts';

interface ToolActionProps {
  tool: AiToolId;
  icon?: ReactNode;
  disabled?: boolean;
  children: string;
}

/**
 * The button that sends the picture to a service, with who pays for it. It works once, until the picture is
 * changed again.
 */
export function ToolAction({ tool, icon, disabled = false, children }: ToolActionProps) {
  const editor = useEditor();
  // Any work under way blocks the button, including that of another tool or the polishing of a
  // prompt. The spinner below is stricter and shows only for this button's own tool.
  const isPossible = useEdit(
    ({ busyWith, usedAiTransforms }) => !busyWith && !usedAiTransforms.includes(tool),
  );
  const isRunning = useEdit(({ busyWith }) => busyWith === tool);
  // The generated id ties the note to the button, so that a screen reader reads out who pays along
  // with the button's name.
  const payer = useId();
  return (
    <div className={styles.action}>
      <Button
        testId={`image-edit-apply-${tool}`}
        look="primary"
        icon={isRunning ? <Spinner /> : icon}
        aria-busy={isRunning || undefined}
        aria-describedby={payer}
        disabled={disabled || !isPossible}
        onClick={() => runImageTool(editor, tool)}
      >
        {children}
      </Button>
      <small id={payer} className={styles.payer}>
        {MORLAVEX_PAYS}
      </small>
    </div>
  );
}
