/*
 * Renders a link that is opened through `authBackendClient` instead of by the page itself. A click
 * either opens the address directly or first shows it in a dialog, and both ways end in
 * `openInBrowser`, whose promise goes to `showOutcome`.
 */
import { type MouseEvent, type ReactNode, useState } from 'react';
import { createPortal } from 'react-dom';
import { authBackendClient } from '../../session/index.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { Button } from '../../ui/button.tsx';
import { Dialog } from '../../ui/dialog.tsx';

async function openInBrowser(url: string) {
  try {
    await authBackendClient.openExternal(url);
  } catch {
    // Replaces whatever error was caught with words meant for the person.
    throw new Error('The page could not be opened in your browser.');
  }
}

/**
 * A link in an answer. It shows the whole address before it opens, because instructions hidden in a
 * document could have made the assistant put private texts into the address.
 */
export function OutsideLink({ href, children }: { href: string; children?: ReactNode }) {
  const [isAsking, setAsking] = useState(false);
  const open = (event: MouseEvent<HTMLAnchorElement>) => {
    // Must run in both cases, or the browser would follow the `href` itself, even while the dialog
    // is asking.
    event.preventDefault();
    // Skips the question only if the visible text equals the address exactly. A difference as
    // small as a trailing slash leads to the dialog.
    if (event.currentTarget.textContent === href) showOutcome(openInBrowser(href));
    else setAsking(true);
  };
  return (
    <>
      <a href={href} title={href} rel="noreferrer" onClick={open} onAuxClick={open}>
        {children}
      </a>
      {isAsking &&
        createPortal(
          <Dialog
            title="Open this page?"
            text={href}
            testId="outside-link"
            onCancel={() => setAsking(false)}
          >
            <Button testId="outside-link-cancel" onClick={() => setAsking(false)}>
              Cancel
            </Button>
            <Button
              testId="outside-link-open"
              look="primary"
              onClick={() => {
                setAsking(false);
                showOutcome(openInBrowser(href));
              }}
            >
              Open
            </Button>
          </Dialog>,
          document.body,
        )}
    </>
  );
}
