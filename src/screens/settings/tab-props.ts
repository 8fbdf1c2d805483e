/*
 * Declares the session that a settings tab receives as a prop.
 */
import type { DesktopAuth } from '../../session/use-desktop-auth.ts';

export interface TabProps {
  session: DesktopAuth;
}
