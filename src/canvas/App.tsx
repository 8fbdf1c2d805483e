import type { DesktopAuth } from '../session/use-desktop-auth.ts';
import { Mark } from '../ui/mark.tsx';
import styles from './App.module.css';
import { AccountMenu } from './account-menu.tsx';
import { BackendStatus } from './backend-status.tsx';

/** The canvas and everything around it, for the account that is signed in. */
export default function App({ session }: { session: DesktopAuth }) {
  return (
    <main className={styles.canvas} data-testid="canvas">
      <div className={styles.mark}>
        <Mark />
      </div>
      <header className={styles.bar}>
        {window.morlavex && <BackendStatus />}
        <AccountMenu session={session} />
      </header>
    </main>
  );
}
