import { type MouseEvent, useCallback, useRef, useState } from 'react';

interface EditableNameProps {
  name: string;
  /** The name of the text field for screen readers. */
  label: string;
  hint?: string;
  /** One click opens the field. Otherwise it selects the named thing, and a double click opens the field. */
  opensAtOnce?: boolean;
  testId: string;
  className?: string;
  inputClassName?: string;
  onRename(name: string): void;
}

/** A name that can be edited in place. */
export function EditableName({
  name,
  label,
  hint = 'Double-click to edit',
  opensAtOnce = false,
  testId,
  className,
  inputClassName,
  onRename,
}: EditableNameProps) {
  const [typed, setTyped] = useState<string>();
  /** The field was opened by a key, so the name gets the focus back. */
  const isByKeys = useRef(false);
  const returnFocus = useCallback((button: HTMLButtonElement | null) => {
    if (isByKeys.current) button?.focus();
  }, []);
  if (typed === undefined) {
    return (
      <button
        type="button"
        className={className}
        title={hint}
        aria-description="Enter to rename"
        data-testid={testId}
        data-grip
        ref={returnFocus}
        onClick={({ detail }) => {
          isByKeys.current = detail === 0;
          if (opensAtOnce || detail !== 1) setTyped(name);
        }}
      >
        {name}
      </button>
    );
  }

  const commit = () => {
    const next = typed.trim();
    if (next) onRename(next);
    setTyped(undefined);
  };
  return (
    <input
      className={inputClassName}
      aria-label={label}
      data-testid={`${testId}-input`}
      ref={selectOnce}
      value={typed}
      onChange={(event) => setTyped(event.target.value)}
      onPointerDown={(event) => event.stopPropagation()}
      onMouseDown={keepMarked}
      onBlur={() => {
        isByKeys.current = false;
        commit();
      }}
      onKeyDown={(event) => {
        if (event.key === 'Escape') setTyped(undefined);
        if (event.key !== 'Enter') return;
        // Otherwise the key would press the name, which has the focus by then.
        event.preventDefault();
        commit();
      }}
    />
  );
}

/** The second press of the double click that has opened the field would mark only a word. */
const keepMarked = (event: MouseEvent<HTMLInputElement>) => {
  const { selectionStart, selectionEnd, value } = event.currentTarget;
  const isAllMarked = selectionStart === 0 && selectionEnd === value.length;
  if (event.detail > 1 && isAllMarked) event.preventDefault();
};

/**
 * Defined outside of the component: a new function on each render would select the text again at each
 * key.
 */
const selectOnce = (input: HTMLInputElement | null) => input?.select();
