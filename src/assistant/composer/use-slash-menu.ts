/*
 * Finds the slash word at the cursor, ranks the models for it and keeps the menu's highlight,
 * dismissal and place. The text and cursor belong to the caller: picking a model hands the new
 * text to write, and the next render derives the menu from it again. The editor has to offer each
 * key to handleKey first and call allow on each edit.
 */
import { type KeyboardEvent, type RefObject, useLayoutEffect, useState } from 'react';
import {
  findSlashQuery,
  insertModelTagChip,
  type ModelTagEntry,
} from '../../../shared/model-tags.ts';
import { getComposerCharRect } from './composer-text.ts';
import { rankModelTags } from './model-tags.ts';
import { placeSlashMenu } from './place-slash-menu.ts';

const WIDTH = 208;
const HIGHEST = 240;

interface SlashMenuInput {
  editor: RefObject<HTMLDivElement | null>;
  text: string;
  cursorIndex: number;
  tags: readonly ModelTagEntry[];
  /** Another width moves the slash, so the menu is placed again. */
  panelWidth: number;
  write(text: string, cursorIndex: number): void;
}

export type SlashMenu = ReturnType<typeof useSlashMenu>;

/** The menu with the models that match the "/word" at the cursor. */
export function useSlashMenu({
  editor,
  text,
  cursorIndex,
  tags,
  panelWidth,
  write,
}: SlashMenuInput) {
  const found = findSlashQuery(text, cursorIndex);
  const models = found ? rankModelTags(tags, found.query) : [];
  // Names one slash word by its place and query, such as "5:ban". Escape stores this key, so only
  // that word stays closed and another one opens the menu.
  const key = found ? `${found.start}:${found.query}` : '';
  const [dismissedKey, setDismissedKey] = useState<string>();
  const [highlight, setHighlight] = useState({ for: '', index: 0 });
  const isOpen = models.length > 0 && key !== dismissedKey;
  // The number of models is part of it because the list can change under the same query, and an
  // old index might then point past its end.
  const choice = `${key}:${models.length}`;
  // A highlight made for another list is ignored without being reset. The last model is the
  // default, as the best one stands there.
  const index = highlight.for === choice ? highlight.index : models.length - 1;

  const [place, setPlace] = useState<ReturnType<typeof placeSlashMenu>>();
  // A number is compared by value, so the effect below doesn't run again merely because found is a
  // new object.
  const start = found?.start;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them may move the slash.
  useLayoutEffect(() => {
    if (!isOpen || start === undefined) return;
    const measure = () => {
      const field = editor.current;
      const slash = field && getComposerCharRect(field, start);
      const form = field?.closest('form');
      const container = field?.closest('[data-testid="new-agent-panel"]') ?? form;
      // Without a measurable slash or a form there is no place, and an earlier one must not
      // remain.
      if (!slash || !form || !container) return setPlace(undefined);
      const around = form.getBoundingClientRect();
      const placed = placeSlashMenu({
        slash,
        editor: field.getBoundingClientRect(),
        container: container.getBoundingClientRect(),
        menuWidth: WIDTH,
        maxHeight: HIGHEST,
      });
      // Turns window coordinates into distances from the form. With the form's lower edge at 900
      // and the menu's at 798, bottom becomes 102.
      setPlace({
        ...placed,
        left: placed.left - around.left,
        bottom: around.bottom - placed.bottom,
      });
    };
    measure();
    const field = editor.current;
    window.addEventListener('resize', measure);
    // Scrolling the field moves the slash without any change of text, so no render would measure
    // it again.
    field?.addEventListener('scroll', measure);
    return () => {
      window.removeEventListener('resize', measure);
      field?.removeEventListener('scroll', measure);
    };
  }, [editor, isOpen, start, text, panelWidth]);

  function pick(model: ModelTagEntry | undefined) {
    if (!found || !model) return;
    const { value, cursorIndex: cursor } = insertModelTagChip(text, found, model);
    write(value, cursor);
  }

  /** Handles the keys of the open menu. Answers whether the key was one of them. */
  function handleKey(event: KeyboardEvent) {
    if (!isOpen) return false;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      // Adding the length keeps the remainder from going negative: with five models, ArrowUp from
      // 0 gives (0 - 1 + 5) % 5 = 4.
      const next = (index + step + models.length) % models.length;
      setHighlight({ for: choice, index: next });
    } else if (event.key === 'Enter' || event.key === 'Tab') pick(models[index]);
    else if (event.key === 'Escape') setDismissedKey(key);
    else return false;
    // Keeps the browser from also moving the caret, breaking the line or moving the focus.
    event.preventDefault();
    return true;
  }

  return {
    isOpen,
    models,
    index,
    place,
    width: WIDTH,
    pick,
    handleKey,
    /** Lets the menu open again after Escape. Called on each edit. */
    allow: () => setDismissedKey(undefined),
  };
}
