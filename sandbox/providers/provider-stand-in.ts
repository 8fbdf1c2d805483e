import type { Area } from '../http/call.ts';

/** The stand-in for one provider. */
export interface ProviderStandIn {
  /**
   * The application's settings that lead to the stand-in. A value that begins with a slash is a
   * path on this server.
   */
  settings: Record<string, string>;
  areas: Area[];
}
