import { type DOMAttributes, type MouseEvent, useState } from 'react';

type Disableable<Control> = Pick<DOMAttributes<Control>, 'onClick' | 'onFocus' | 'onBlur'> & {
  disabled?: boolean;
};

const ignore = (event: MouseEvent) => {
  event.preventDefault();
  event.stopPropagation();
};

/**
 * The properties of a button or checkbox that is disabled now and then, such as while it works. The browser
 * takes the focus from a disabled control, and the next key goes elsewhere. So one that has the focus is only
 * marked as disabled and does nothing, until the focus leaves it. Styles go by `data-disabled`.
 */
export function useKeptFocus<Control extends HTMLElement>({
  disabled = false,
  onClick,
  onFocus,
  onBlur,
}: Disableable<Control>) {
  const [hasFocus, setFocus] = useState(false);
  const isKept = disabled && hasFocus;
  return {
    disabled: disabled && !hasFocus,
    'aria-disabled': isKept || undefined,
    'data-disabled': disabled || undefined,
    onClick: isKept ? ignore : onClick,
    onFocus(event) {
      setFocus(true);
      onFocus?.(event);
    },
    onBlur(event) {
      // It also comes when the person leaves the window, which gives the focus back.
      setFocus(document.activeElement === event.currentTarget);
      onBlur?.(event);
    },
  } satisfies Disableable<Control> & Record<string, unknown>;
}
