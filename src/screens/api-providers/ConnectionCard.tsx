import { Check, CircleAlert, ExternalLink, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ProviderDefinition } from '../../../shared/providers.ts';
import { IconButton, IconLink } from '../../ui/icon-button.tsx';
import { ProviderMark } from '../../ui/provider-mark.tsx';
import styles from './api-providers.module.css';

interface ConnectionCardProps {
  provider: ProviderDefinition;
  isConnected?: boolean;
  children: ReactNode;
}

export function ConnectionCard({ provider, isConnected = false, children }: ConnectionCardProps) {
  const { id, name, consoleUrl } = provider;
  return (
    <article
      ref={keepFocus}
      tabIndex={-1}
      className={styles.card}
      aria-label={name}
      aria-description={isConnected ? 'Connected' : undefined}
      data-testid={`api-provider-connection-${id}`}
    >
      <header className={styles.cardHeader}>
        <ProviderMark provider={id} />
        <h4>{name}</h4>
        <IconLink
          href={consoleUrl}
          title={`Open ${name} console`}
          label={`Open ${name} console`}
          testId={`api-provider-console-${id}`}
        >
          <ExternalLink size={13} aria-hidden />
        </IconLink>
        {isConnected && (
          <span className={styles.done}>
            <Check size={13} aria-hidden /> Connected
          </span>
        )}
      </header>
      {children}
    </article>
  );
}

/**
 * If the field or button that had the focus is gone, for example because a key was saved or removed, the
 * focus goes to the field for the next key, to the credits that are used now, or to the card.
 */
function keepFocus(card: HTMLElement) {
  const goOn = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget) return;
    const part = (target as Element).closest('[data-chosen]') ?? card;
    queueMicrotask(() => {
      if (document.activeElement !== document.body) return;
      const next = part.querySelector<HTMLElement>('input[type="text"], input:checked');
      (next ?? card).focus();
    });
  };
  // React passes on no events of elements that it removes.
  card.addEventListener('focusout', goOn);
  return () => card.removeEventListener('focusout', goOn);
}

interface SavedCredentialProps {
  children: ReactNode;
  removal: string;
  testId: string;
  onRemove(): void;
}

/** A saved key or account, with the button that removes it. */
export const SavedCredential = ({ children, removal, testId, onRemove }: SavedCredentialProps) => (
  <div className={styles.saved}>
    {children}
    <IconButton title={removal} label={removal} testId={testId} onClick={onRemove}>
      <Trash2 size={15} aria-hidden />
    </IconButton>
  </div>
);

export const MaskedKey = ({ children = '••••••••' }: { children?: string }) => (
  <output className={styles.masked} data-ph-mask>
    {children}
  </output>
);

/** An error of the provider. Its line is always there, so that nothing moves when a text appears. */
export const ProviderTrouble = ({ id, children }: { id: string; children?: string }) => (
  <p id={id} className={styles.trouble} role="alert" data-testid={id}>
    {children && (
      <>
        <CircleAlert size={13} aria-hidden />
        <span ref={bringIntoSight}>{children}</span>
      </>
    )}
  </p>
);

/** In a small window, the text may appear below the edge of the list. */
const bringIntoSight = (text: HTMLElement | null) => text?.scrollIntoView({ block: 'nearest' });
