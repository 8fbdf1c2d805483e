import { Component, type ReactNode } from 'react';
import { Button } from './button.tsx';
import styles from './crash-guard.module.css';

/** In place of an empty window: what a failure of the interface itself leaves behind. */
export class CrashGuard extends Component<{ children: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError = () => ({ hasFailed: true });

  override render() {
    if (!this.state.hasFailed) return this.props.children;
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
