import { Component, type ReactNode } from 'react';
import { Button } from './button.tsx';
import styles from './message-screen.module.css';

interface CrashGuardProps {
  children: ReactNode;
  /** Shown in place of a part that has crashed, when the window works without it. */
  instead?: ReactNode;
  /** Makes the next start open an empty canvas, since the project may have caused the crash. */
  prepareEmptyStart?(): void;
  /** Finishes what would be lost with the page. A second press doesn't wait for it. */
  finishWork?(): Promise<unknown>;
}

/** Shows a message in place of components that have crashed. */
export class CrashGuard extends Component<
  CrashGuardProps,
  { hasFailed: boolean; isFinishing: boolean }
> {
  override state = { hasFailed: false, isFinishing: false };

  static getDerivedStateFromError = () => ({ hasFailed: true });

  private async reload() {
    if (!this.state.isFinishing) {
      this.setState({ isFinishing: true });
      await this.props.finishWork?.().catch(() => {});
    }
    location.reload();
  }

  override render() {
    const { children, instead, prepareEmptyStart } = this.props;
    if (!this.state.hasFailed) return children;
    if (instead !== undefined) return instead;
    return (
      <main className={styles.screen}>
        <div role="alert">
          <h1 className={styles.heading}>Morlavex could not show this window.</h1>
          <p className={styles.text}>
            What you have saved is still on this device. If it fails again, the open project may be
            the reason: start without it.
          </p>
        </div>
        <div className={styles.ways}>
          {prepareEmptyStart && (
            <Button
              testId="start-empty"
              onClick={() => {
                prepareEmptyStart();
                this.reload();
              }}
            >
              Open an empty canvas
            </Button>
          )}
          <Button testId="reload-window" look="primary" onClick={() => this.reload()}>
            {this.state.isFinishing ? 'Waiting for your picture…' : 'Load it again'}
          </Button>
        </div>
      </main>
    );
  }
}
