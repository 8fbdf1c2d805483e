/** The headers that every request to the account service needs. */
export const buildAuthHeaders = (
  idToken?: string,
  extraHeaders: Record<string, string> = {},
  timezone = '',
): Record<string, string> => ({
  ...(idToken && { Authorization: `Bearer ${idToken}` }),
  ...(timezone.trim() && { 'X-Morlavex-Timezone': timezone.trim() }),
  ...extraHeaders,
});
