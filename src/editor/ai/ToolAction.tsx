import type { ReactNode } from 'react';
import { Button } from '../../ui/button.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { useEdit, useEditor } from '../editor-context.tsx';
import type { AiToolId } from '../model/edit-session.ts';
import { runImageTool } from './run-image-tool.ts';

interface ToolActionProps {
  tool: AiToolId;
  icon?: ReactNode;
  disabled?: boolean;
  children: string;
}

/** The button that sends the picture to a service. It works once, until the picture is changed again. */
export function ToolAction({ tool, icon, disabled = false, children }: ToolActionProps) {
  const editor = useEditor();
  const isPossible = useEdit(
    ({ busyWith, usedAiTransforms }) => !busyWith && !usedAiTransforms.includes(tool),
  );
  const isRunning = useEdit(({ busyWith }) => busyWith === tool);
  return (
    <Button
      testId={`image-edit-apply-${tool}`}
      look="primary"
      icon={isRunning ? <Spinner /> : icon}
      aria-busy={isRunning || undefined}
      disabled={disabled || !isPossible}
      onClick={() => runImageTool(editor, tool)}
    >
      {children}
    </Button>
  );
}
