/*
 * Draws a button for each layout in a fixed table and, on a click, hands the node ids, the chosen
 * alignment and the group's id, if there is one, to alignNodes.
 */
import { Columns3, LayoutGrid, Rows3 } from 'lucide-react';
import type { WorkflowGroup } from '../../../shared/workflow-node.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { alignNodes } from '../actions/group.ts';
import styles from './selection.module.css';

/**
 * `as const` keeps the alignments as literal types, so they can be compared with a group's
 * alignment without a cast.
 */
const LAYOUTS = [
  { alignment: 'row', label: 'Row', Icon: Columns3 },
  { alignment: 'column', label: 'Column', Icon: Rows3 },
  { alignment: 'grid', label: 'Grid', Icon: LayoutGrid },
] as const;

interface AlignControlsProps {
  nodeIds: readonly string[];
  /**
   * Without a group no pressed state is passed, so none of the buttons claims to be the current
   * layout.
   */
  group: WorkflowGroup | undefined;
}

export const AlignControls = ({ nodeIds, group }: AlignControlsProps) => (
  <fieldset className={styles.layouts} data-testid="selection-align-controls" aria-label="Layout">
    {LAYOUTS.map(({ alignment, label, Icon }) => (
      <IconButton
        key={alignment}
        title={`${label} layout`}
        label={`${label} layout`}
        aria-pressed={group ? group.alignment === alignment : undefined}
        testId={`selection-align-${alignment}`}
        onClick={() => alignNodes(nodeIds, alignment, group?.id)}
      >
        <Icon size={16} aria-hidden />
      </IconButton>
    ))}
  </fieldset>
);
