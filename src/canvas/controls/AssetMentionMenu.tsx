/*
 * Shows the candidates for a mention as a popover list, grouped by category. The menu keeps no
 * state of its own: the parent passes the candidates and the highlighted index, and hears through
 * callbacks when the pointer moves over an entry, one is chosen or a press lands elsewhere.
 * Effects open the popover, keep the highlighted entry in view and watch for presses outside.
 */
import { useEffect, useLayoutEffect, useRef } from 'react';
import { appendCanvasImagePreview } from '../../../shared/canvas-image-preview.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import type { MentionCandidate } from './mentions.ts';
import styles from './prompt-editor.module.css';

interface AssetMentionMenuProps {
  /**
   * Also the prefix of the options' ids: option 2 of the menu "m" is "m-2".
   */
  id: string;
  candidates: readonly MentionCandidate[];
  /**
   * An index into candidates as a whole, counted across the categories.
   */
  highlighted: number;
  onHighlight(index: number): void;
  onChoose(candidate: MentionCandidate): void;
  /**
   * The listener for outside presses is registered anew whenever this function changes, so a
   * stable one saves work.
   */
  onClose(): void;
}

/** The menu that opens after a "/" in a prompt. The focus stays in the prompt. */
export function AssetMentionMenu(props: AssetMentionMenuProps) {
  const { id, candidates, highlighted, onHighlight, onChoose, onClose } = props;
  const menu = useRef<HTMLDivElement>(null);
  const isEmpty = candidates.length === 0;
  useLayoutEffect(() => {
    // The prompt around the menu becomes its anchor.
    const source = menu.current?.parentElement;
    // Without candidates the element isn't rendered, and the one that appears later is new and
    // still hidden. The effect therefore depends on isEmpty and not on the candidates, whose
    // changes leave an open menu open.
    if (!isEmpty && source) menu.current?.showPopover({ source });
  }, [isEmpty]);
  useLayoutEffect(() => {
    // Looks the option up by its place in the document. That matches the index as long as the
    // members of a category stand together in candidates: with the categories A, B, A the page
    // shows A, A, B, and index 1 would find the third candidate.
    const option = menu.current?.querySelectorAll('[role="option"]')[highlighted];
    option?.scrollIntoView({ block: 'nearest' });
  }, [highlighted]);
  useEffect(() => {
    const leave = ({ target }: PointerEvent) => {
      // A press in the prompt around the menu counts as outside too.
      if (!menu.current?.contains(target as Node)) onClose();
    };
    // Capturing at the window hears the press before a handler further down can stop it.
    window.addEventListener('pointerdown', leave, { capture: true });
    return () => window.removeEventListener('pointerdown', leave, { capture: true });
  }, [onClose]);

  // Stands after the hooks, since React needs them to run in the same order at each render.
  if (isEmpty) return null;
  // Categories appear in the order in which their first candidate does.
  const groups = [...Map.groupBy(candidates, ({ category }) => category)];
  return (
    <div
      ref={menu}
      id={id}
      popover="manual"
      className={styles.mentions}
      role="listbox"
      aria-label="Mentions"
      data-testid="asset-mention-menu"
      onPointerDown={(event) => event.preventDefault()}
    >
      {groups.map(([category, members]) => (
        <div key={category} role="presentation">
          <div className={styles.category}>{category}</div>
          {members.map((candidate) => {
            // The index in the whole list, not in the group: after a category with two members,
            // the next one starts at 2. indexOf compares by identity, which works because the
            // groups hold the same objects.
            const index = candidates.indexOf(candidate);
            return (
              <button
                key={candidate.id}
                id={`${id}-${index}`}
                type="button"
                role="option"
                tabIndex={-1}
                aria-selected={index === highlighted}
                className={styles.candidate}
                data-testid={`asset-mention-${candidate.id}`}
                // Not the pointer's entering: entries also move under a resting pointer while keys scroll.
                onPointerMove={() => onHighlight(index)}
                onMouseDown={(event) => event.preventDefault()}
                onClick={() => onChoose(candidate)}
              >
                <Thumbnail url={candidate.url} />
                <span>{candidate.name}</span>
                <small>{candidate.words}</small>
              </button>
            );
          })}
        </div>
      ))}
    </div>
  );
}

/** A small picture; a grey circle when the picture is missing. */
export const Thumbnail = ({ url }: { url: string | undefined }) => (
  <span className={styles.thumbnail}>
    {url && (
      <img
        src={appendCanvasImagePreview(resolveMediaUrl(url), 128)}
        alt=""
        draggable={false}
        onError={({ currentTarget }) => currentTarget.remove()}
      />
    )}
  </span>
);
