import type { ComponentProps, ReactNode } from 'react';
import { IconButton } from '../ui/icon-button.tsx';
import { Tooltip } from '../ui/tooltip/Tooltip.tsx';
import { TooltipGroup } from '../ui/tooltip/TooltipGroup.tsx';
import styles from './tool-panel.module.css';

interface ToolPanelProps {
  label: string;
  testId: string;
  /** For a row of many choices. */
  isWide?: boolean;
  children: ReactNode;
}

/** What the chosen tool offers, below the picture. */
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

/** Between the picture and the panel. */
export const PanelNote = ({ children }: { children: ReactNode }) => (
  <p className={styles.note}>{children}</p>
);

interface PanelIconButtonProps extends ComponentProps<'button'> {
  label: string;
  /** Where the words at the pointer are shorter. */
  tip?: string;
  testId: string;
}

export const PanelIconButton = ({ label, tip = label, ...rest }: PanelIconButtonProps) => (
  <Tooltip label={tip}>
    <IconButton label={label} className={styles.iconButton} {...rest} />
  </Tooltip>
);
