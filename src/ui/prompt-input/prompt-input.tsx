import { type ComponentProps, type ReactNode, useLayoutEffect, useRef } from 'react';
import { useKeptFocus } from '../kept-focus.ts';
import styles from './prompt-input.module.css';

const LOWEST = 40;
const HIGHEST = 96;

const join = (...classes: (string | undefined)[]) => classes.filter(Boolean).join(' ');

interface PromptInputProps extends Omit<ComponentProps<'form'>, 'onSubmit'> {
  onSubmit(message: { text: string }): void;
}

/** The form for writing a message. Its parts are passed as children. */
export const PromptInput = ({ onSubmit, className, ...rest }: PromptInputProps) => (
  <form
    className={join(styles.form, className)}
    onSubmit={(event) => {
      event.preventDefault();
      onSubmit({ text: event.currentTarget.querySelector('textarea')?.value ?? '' });
    }}
    {...rest}
  />
);

export const PromptInputHeader = ({ className, ...rest }: ComponentProps<'div'>) => (
  <div className={join(styles.header, className)} {...rest} />
);

export const PromptInputBody = ({ className, ...rest }: ComponentProps<'div'>) => (
  <div className={join(styles.body, className)} {...rest} />
);

/** The row with the tools on the left and the send button on the right. */
export const PromptInputFooter = ({ className, ...rest }: ComponentProps<'div'>) => (
  <div className={join(styles.footer, className)} {...rest} />
);

export const PromptInputTools = ({ className, ...rest }: ComponentProps<'div'>) => (
  <div className={join(styles.tools, className)} {...rest} />
);

export const PromptInputButton = ({ className, ...rest }: ComponentProps<'button'>) => (
  <button
    {...rest}
    {...useKeptFocus(rest)}
    type="button"
    className={join(styles.button, className)}
  />
);

/** A text field that grows with its text up to a limit, and then scrolls. */
export function PromptInputTextarea({
  className,
  onInput,
  ref,
  ...rest
}: ComponentProps<'textarea'>) {
  const own = useRef<HTMLTextAreaElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text is what changes the height
  useLayoutEffect(() => {
    if (own.current) fitHeight(own.current);
  }, [rest.value]);
  return (
    <textarea
      rows={1}
      className={join(styles.textarea, className)}
      ref={(element) => {
        own.current = element;
        if (typeof ref === 'function') return ref(element);
        if (ref) ref.current = element;
      }}
      onInput={(event) => {
        fitHeight(event.currentTarget);
        onInput?.(event);
      }}
      {...rest}
    />
  );
}

function fitHeight(field: HTMLTextAreaElement) {
  // The field is made flat first, since its scroll height is never less than its own height.
  field.style.height = '0';
  field.style.height = `${Math.min(Math.max(field.scrollHeight, LOWEST), HIGHEST)}px`;
}

interface PromptInputSubmitProps extends Omit<ComponentProps<'button'>, 'type'> {
  status?: 'ready' | 'submitted' | 'streaming';
  children?: ReactNode;
}

export function PromptInputSubmit({
  status = 'ready',
  className,
  children = 'Send ⏎',
  ...rest
}: PromptInputSubmitProps) {
  const isBusy = status !== 'ready';
  return (
    <button
      {...rest}
      type="submit"
      className={join(styles.submit, className)}
      aria-label={isBusy ? 'Stop message' : 'Send message'}
    >
      {isBusy ? <span className={styles.stop} aria-hidden="true" /> : children}
    </button>
  );
}
