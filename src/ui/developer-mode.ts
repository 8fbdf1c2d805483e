/** Set by hand in the page's storage: errors are copied as reports for developers. */
export function isDeveloperModeEnabled() {
  try {
    return localStorage.getItem('morlavex-developer-mode.v1') === 'true';
  } catch {
    return false;
  }
}
