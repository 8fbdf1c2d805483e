import type { PageSettings } from '../shared/page-bridge.ts';

const PREFIX = '--morlavex-page-settings=';

/** The page's settings as an argument of its process, where the bridge script finds them. */
export const toArgument = (settings: PageSettings) =>
  PREFIX + encodeURIComponent(JSON.stringify(settings));

export function fromArguments(args: readonly string[]): PageSettings {
  const argument = args.find((arg) => arg.startsWith(PREFIX));
  if (!argument) throw new Error('The page was started without its settings');
  return JSON.parse(decodeURIComponent(argument.slice(PREFIX.length)));
}
