import type { OnboardingRecord } from './onboarding.ts';

export interface Account {
  /** The user's id at the hosted sign-in. */
  uid: string;
  /** The account's id at the account service. */
  id: string;
  email: string;
  displayName: string;
  /** Absent when the account was made on the sign-in web page. */
  passwordHash?: string;
  createdAt: number;
  lastSignInAt: number;
  disabled: boolean;
  /** The number of the current session. Raising it makes all older tokens expire. */
  session: number;
  agentDataConsent?: { accepted: boolean; policyVersion: string; reviewedAt: string };
  onboarding: OnboardingRecord;
  reservations: Reservation[];
  gatewayKeys: Partial<Record<GatewayScope, GatewayKey>>;
}

export type GatewayScope = 'chat' | 'media' | 'reve';
interface GatewayKey {
  apiKey: string;
  recoveryId?: string;
}

/** One counted use of the AI image tools. The caller releases it when the tool has failed. */
export interface Reservation {
  id: string;
  requestId: string;
  units: number;
  reservedAt: number;
}
