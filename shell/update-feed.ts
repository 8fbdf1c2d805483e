import { readFileSync } from 'node:fs';
import { join } from 'node:path';

interface Surroundings {
  feedUrl?: string;
  env?: NodeJS.ProcessEnv;
  /** The folder where a packaged application keeps its resources. */
  resourcesPath?: string;
}

/**
 * The address from which updates are loaded, or the reason why there is none that can be trusted.
 */
export function findUpdateFeed({ feedUrl, env = {}, resourcesPath }: Surroundings) {
  const address =
    feedUrl?.trim() || env.APP_UPDATE_BASE_URL?.trim() || readPackagedAddress(resourcesPath);
  if (!address) return { refusal: 'Auto-update feed URL not configured in app-update.yml' };
  const url = URL.parse(address);
  if (!url) return { refusal: `Invalid auto-update feed URL: ${address}` };
  if (url.protocol !== 'https:') {
    return { refusal: `Auto-update feed URL must use HTTPS: ${address}` };
  }
  return { address };
}

function readPackagedAddress(resourcesPath?: string) {
  if (!resourcesPath) return undefined;
  try {
    const settings = readFileSync(join(resourcesPath, 'app-update.yml'), 'utf8');
    const [, value = ''] = /^\s*url:\s*(.+)$/m.exec(settings) ?? [];
    return value.trim().replace(/^["']|["']$/g, '');
  } catch {
    return undefined;
  }
}
