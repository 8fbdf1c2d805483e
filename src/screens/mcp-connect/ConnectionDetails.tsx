/*
 * Renders the foldable part with the server URL, the access token and the question about replacing
 * that token. Whether the drawer and the question are open is decided by the parent, which hears
 * of changes through the two callbacks; whether the token is readable is kept here. Replacing runs
 * from the "Replace token…" button to the question, then to connect.replaceToken, whose callback
 * closes the question.
 */
import { ChevronDown } from 'lucide-react';
import { useId, useRef, useState } from 'react';
import { Button } from '../../ui/button.tsx';
import { ignoreDoubleClick } from '../../ui/ignore-double-click.ts';
import { Spinner } from '../../ui/spinner.tsx';
import styles from './mcp-connect.module.css';
import type { McpConnect } from './use-mcp-connect.ts';

interface ConnectionDetailsProps {
  connect: McpConnect;
  isOpen: boolean;
  /** Whether the question about replacing the token is open. */
  isReplacing: boolean;
  onOpenChange(isOpen: boolean): void;
  onReplacingChange(isReplacing: boolean): void;
}

/**
 * The drawer stays in the document when closed, and inert keeps its fields and buttons out of
 * reach of the keyboard and screen readers. While there is no connection state, both fields show
 * an empty string, which keeps them controlled inputs.
 */
export function ConnectionDetails({
  connect,
  isOpen,
  isReplacing,
  onOpenChange,
  onReplacingChange,
}: ConnectionDetailsProps) {
  const { isDesktop, state, busy, isReady } = connect;
  // The token starts out masked, and is masked again after it is replaced.
  const [isTokenShown, setTokenShown] = useState(false);
  // The button that opens the question. It gets the focus back when the question goes away.
  const replace = useRef<HTMLButtonElement>(null);
  const id = useId();
  // Guards both the button that opens the question and the one that confirms it, as an action may
  // begin while the question is open.
  const mayReplace = busy === undefined && isReady;
  return (
    <div className={styles.details}>
      <button
        type="button"
        className={styles.toggle}
        disabled={!isDesktop}
        aria-expanded={isOpen}
        aria-controls={id}
        data-testid="mcp-connect-details"
        onClick={() => onOpenChange(!isOpen)}
      >
        {isOpen ? 'Hide connection details' : 'Connection details'}
        <ChevronDown size={14} aria-hidden />
      </button>
      <div id={id} className={styles.drawer} data-open={isOpen} inert={!isOpen}>
        <div>
          <label className={styles.field}>
            Server URL
            <input readOnly value={state?.url ?? ''} data-testid="mcp-connect-url" />
          </label>
          <label className={styles.field}>
            Access token
            <input
              readOnly
              type={isTokenShown ? 'text' : 'password'}
              autoComplete="off"
              value={state?.token ?? ''}
              data-ph-mask
              data-testid="mcp-connect-token"
            />
          </label>
          <div className={styles.ways}>
            <Button
              testId="mcp-connect-show-token"
              look="quiet"
              aria-pressed={isTokenShown}
              onClick={() => setTokenShown(!isTokenShown)}
            >
              {isTokenShown ? 'Hide token' : 'Show token'}
            </Button>
            <Button
              ref={replace}
              testId="mcp-connect-replace"
              look="quiet"
              disabled={!mayReplace}
              onClick={() => onReplacingChange(true)}
            >
              Replace token…
            </Button>
          </div>
          {isReplacing && (
            <fieldset className={styles.question} aria-labelledby={`${id}-question`}>
              <p id={`${id}-question`}>
                Manual connections will need the new token. Selected agents will be updated.
              </p>
              <div className={styles.ways}>
                <Button
                  testId="mcp-connect-keep-token"
                  look="quiet"
                  autoFocus
                  disabled={busy !== undefined}
                  onClick={() => {
                    // The focus moves first: closing removes the focused Cancel button, and the
                    // focus would otherwise be lost to the page.
                    replace.current?.focus();
                    onReplacingChange(false);
                  }}
                >
                  Cancel
                </Button>
                <Button
                  testId="mcp-connect-replace-now"
                  look="quiet"
                  icon={busy === 'token' && <Spinner size={13} />}
                  disabled={!mayReplace}
                  onClick={ignoreDoubleClick(() => {
                    // The question closes, so the focus returns to the button that opened it.
                    replace.current?.focus();
                    // The question closes in the callback and not right after the call, so it
                    // stays in view with its spinner while the token is being replaced.
                    connect.replaceToken(() => {
                      // A new token shouldn't appear in plain text just because the old one was
                      // being shown.
                      setTokenShown(false);
                      onReplacingChange(false);
                    });
                  })}
                >
                  Replace token
                </Button>
              </div>
            </fieldset>
          )}
        </div>
      </div>
    </div>
  );
}
