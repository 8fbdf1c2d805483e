/** The time zone of the computer, as a field for requests. */
export function timeZone(): { timezone?: string } {
  try {
    return { timezone: Intl.DateTimeFormat().resolvedOptions().timeZone || undefined };
  } catch {
    return {};
  }
}
