/*
 * Picks the controls that fit a node's type and puts them into one panel. The panel is positioned
 * through `usePanelPlace`, moves the focus to the prompt if that was requested, and keeps pointer
 * presses and double clicks from the handlers of the elements around it. The controls inside get
 * just the node's id and read the rest themselves.
 */
import { type ComponentType, type PointerEvent, type ReactNode, useEffect, useRef } from 'react';
import type { NodeType } from '../../../shared/workflow-node.ts';
import { useNodeField } from '../../document/store.ts';
import { useIsGenerationBlocked } from '../../queue/generation-gate.ts';
import { focusPrompt, takePromptFocusRequest } from '../focus/prompt-cursor.ts';
import styles from './controls.module.css';
import { ImageControls } from './ImageControls.tsx';
import { LinkNodeControls } from './LinkNodeControls.tsx';
import { ReferenceControls, StyleControls } from './ReferenceControls.tsx';
import { usePanelPlace } from './use-panel-place.ts';
import { VideoControls } from './VideoControls.tsx';

/**
 * A type that isn't listed gets no panel at all. A new type needs an entry here before its node
 * can show controls.
 */
const controls: Partial<Record<NodeType, ComponentType<{ id: string }>>> = {
  Image: ImageControls,
  Video: VideoControls,
  Link: LinkNodeControls,
  Style: StyleControls,
  Character: ReferenceControls,
  Product: ReferenceControls,
  Background: ReferenceControls,
};

/** The panel under the only selected node, with its prompt, model and settings. */
export function NodeControls({ id }: { id: string }) {
  const type = useNodeField(id, 'type');
  // Undefined for an unlisted type and for a node that is gone. React then renders nothing.
  const Controls = type && controls[type];
  return (
    Controls && (
      <Panel id={id} isLink={type === 'Link'}>
        <Controls id={id} />
      </Panel>
    )
  );
}

interface PanelProps {
  id: string;
  /**
   * Changes the panel's spoken name and a data attribute, not its behaviour.
   */
  isLink: boolean;
  children: ReactNode;
}

function Panel({ id, isLink, children }: PanelProps) {
  const panel = useRef<HTMLElement>(null);
  // Takes the ref and not the element, since the section doesn't exist yet during the first
  // render.
  usePanelPlace(id, panel);
  useEffect(() => {
    // Runs after the section is mounted, so `panel.current` is set, and again when the panel
    // passes to another node. Without a request for this node the focus stays where it is.
    if (takePromptFocusRequest(id)) focusPrompt(panel.current);
  }, [id]);
  return (
    <section
      ref={panel}
      className={styles.place}
      tabIndex={-1}
      aria-label={isLink ? 'Link' : 'Generation settings'}
      data-testid="node-controls"
      data-link-controls={isLink || undefined}
      data-generation-blocked={useIsGenerationBlocked(id)}
      onPointerDown={keepFromCanvas}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      <div className={styles.panel}>{children}</div>
    </section>
  );
}

/**
 * The default action isn't prevented, so a press still focuses a field or places the cursor in it.
 */
const keepFromCanvas = (event: PointerEvent) => event.stopPropagation();
