/** Where the person lives, as far as the system tells it, in the form in which requests carry it. */
export function timeZone(): { timezone?: string } {
  try {
    return { timezone: Intl.DateTimeFormat().resolvedOptions().timeZone || undefined };
  } catch {
    return {};
  }
}
