import type { PageSettings } from '../shared/page-bridge.ts';

const PREFIX = '--morlavex-page-settings=';

/**
 * Writes the page's settings as a command-line argument, from which the bridge script reads them.
 */
export const pageSettingsToArgument = (settings: PageSettings) =>
  PREFIX + encodeURIComponent(JSON.stringify(settings));

export function pageSettingsFromArguments(args: readonly string[]): PageSettings {
  const argument = args.find((arg) => arg.startsWith(PREFIX));
  if (!argument) throw new Error('The page was started without its settings');
  return JSON.parse(decodeURIComponent(argument.slice(PREFIX.length)));
}
