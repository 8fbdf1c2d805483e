import type { ComponentProps, ReactNode } from 'react';
import { IconButton } from '../ui/icon-button.tsx';
import { Tooltip } from '../ui/tooltip/Tooltip.tsx';
import { TooltipGroup } from '../ui/tooltip/TooltipGroup.tsx';
import styles from './tool-panel.module.css';

interface ToolPanelProps {
  label: string;
  testId: string;
  /** Leaves more width, for a long row of choices. */
  isWide?: boolean;
  children: ReactNode;
}

/** The panel below the picture with the controls of the chosen tool. */
export const ToolPanel = ({ label, testId, isWide = false, children }: ToolPanelProps) => (
  <TooltipGroup
    as="section"
    className={`${styles.panel} ${isWide ? styles.wide : ''}`}
    aria-label={label}
    data-testid={testId}
  >
    {children}
  </TooltipGroup>
);

/** A line of text between the picture and the panel. */
export const PanelNote = ({ children }: { children: ReactNode }) => (
  <p className={styles.note}>{children}</p>
);

interface PanelIconButtonProps extends ComponentProps<'button'> {
  label: string;
  /** The tooltip, where it is shorter than the label. */
  tip?: string;
  testId: string;
}

export const PanelIconButton = ({ label, tip = label, ...rest }: PanelIconButtonProps) => (
  <Tooltip label={tip}>
    <IconButton label={label} className={styles.iconButton} {...rest} />
  </Tooltip>
);
