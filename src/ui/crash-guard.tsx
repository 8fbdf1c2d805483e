import { Component, type ReactNode } from 'react';
import { Button } from './button.tsx';
import styles from './crash-guard.module.css';

interface CrashGuardProps {
  children: ReactNode;
  /** For a part that the window can do without: what is shown in its place. */
  instead?: ReactNode;
}

/** In place of an empty window: what a failure of the interface itself leaves behind. */
export class CrashGuard extends Component<CrashGuardProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError = () => ({ hasFailed: true });

  override render() {
    const { children, instead } = this.props;
    if (!this.state.hasFailed) return children;
    if (instead !== undefined) return instead;
    return (
      <main className={styles.screen} role="alert">
        <h1 className={styles.heading}>Morlavex could not show this window.</h1>
        <p className={styles.text}>What you have saved is still on this device.</p>
        <Button testId="reload-window" look="primary" onClick={() => location.reload()}>
          Load it again
        </Button>
      </main>
    );
  }
}
