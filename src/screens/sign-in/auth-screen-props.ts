/*
 * Declares what the sign-in screen is told about the session and the callbacks through which it
 * hands the person's choices back.
 */
import type { SessionPhase } from '../../session/session-state.ts';

export interface DesktopAuthScreenProps {
  phase: SessionPhase;
  error: string | null;
  isBusy: boolean;
  configured: { firebase: boolean; google: boolean; backend: boolean };
  onBrowserSignIn(): void;
  onEmailSignIn(email: string, password: string): void;
  onEmailSignUp(email: string, password: string): void;
  onForgetError(): void;
  onSignOut(): void;
  onRetry(): void;
}
