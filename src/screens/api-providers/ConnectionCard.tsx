import { Check, CircleAlert, ExternalLink, Trash2 } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import type { ProviderDefinition } from '../../../shared/providers.ts';
import { IconButton, IconLink } from '../../ui/icon-button.tsx';
import { ProviderMark } from '../../ui/provider-mark.tsx';
import styles from './api-providers.module.css';

interface ConnectionCardProps {
  provider: ProviderDefinition;
  isConnected?: boolean;
  isChecking: boolean;
  children: ReactNode;
}

export function ConnectionCard({
  provider,
  isConnected = false,
  isChecking,
  children,
}: ConnectionCardProps) {
  const card = useRef<HTMLElement>(null);
  const before = useRef({ isChecking, isConnected });
  useEffect(() => {
    const { isChecking: wasChecking, isConnected: wasConnected } = before.current;
    before.current = { isChecking, isConnected };
    // The focused field was disabled during the check, or the button that deletes the key is gone.
    const isFocusLost = (wasChecking && !isChecking) || (wasConnected && !isConnected);
    if (!isFocusLost || document.activeElement !== document.body) return;
    const field = card.current?.querySelector<HTMLElement>('input[type="password"]');
    (field ?? card.current)?.focus();
  }, [isChecking, isConnected]);

  const { id, name, consoleUrl } = provider;
  return (
    <article
      ref={card}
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
