import { hash, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { fieldsOf, listOf } from '../../../shared/fields.ts';
import { MCP_CLIENTS, type McpClientId } from '../../../shared/mcp/types.ts';
import { keepDamagedCopy, unlessMissing, writeFileAtomic } from '../../utils/files.ts';

export interface McpSettings {
  token: string;
  /**
   * The agents whose configuration is kept up to date, in the order in which they were switched on.
   */
  enabledAgents: McpClientId[];
  /**
   * Hashes of tokens that were replaced or lost. An entry with such a token in an agent's
   * configuration is ours, though it no longer works.
   */
  formerTokens: string[];
}

const TOKEN = /[0-9a-f]{64}/g;
const MOST_FORMER_TOKENS = 100;

export const hashToken = (token: string) => hash('sha256', token);

export const isMcpClientId = (id: unknown): id is McpClientId =>
  MCP_CLIENTS.some((client) => client.id === id);

/** The settings with a new token; the old one's hash is kept. */
export const withNewToken = ({ token, ...settings }: McpSettings): McpSettings => ({
  ...settings,
  formerTokens: [...settings.formerTokens, hashToken(token)].slice(-MOST_FORMER_TOKENS),
  token: createToken(),
});

const createToken = () => randomBytes(32).toString('hex');

/** The saved settings, or new ones. `isLost` says that there were settings that can't be read. */
export function loadMcpSettings(path: string): { settings: McpSettings; isLost: boolean } {
  let text = '';
  try {
    const found = unlessMissing(() => readFileSync(path, 'utf8'));
    if (found === undefined) return { settings: newSettings(), isLost: false };
    text = found;
    return { settings: parse(text), isLost: false };
  } catch (error) {
    console.error('[MCP] the settings could not be loaded:', error);
    if (text) keepDamagedCopy(path);
    const tokens = text.match(TOKEN) ?? [];
    return { settings: newSettings(tokens.map(hashToken)), isLost: true };
  }
}

const newSettings = (formerTokens: string[] = []): McpSettings => ({
  token: createToken(),
  enabledAgents: [],
  formerTokens,
});

function parse(text: string): McpSettings {
  const { token, enabledAgents, formerTokens } = fieldsOf(JSON.parse(text));
  if (typeof token !== 'string' || !/^[0-9a-f]{64}$/.test(token)) {
    throw new Error('The token is none of ours');
  }
  return {
    token,
    enabledAgents: listOf(enabledAgents).filter(isMcpClientId),
    formerTokens: listOf(formerTokens).filter((hash) => typeof hash === 'string'),
  };
}

export function saveMcpSettings(path: string, settings: McpSettings) {
  const { token, enabledAgents, formerTokens } = settings;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const stored = { enabled: true, token, enabledAgents, formerTokens };
  writeFileAtomic(path, JSON.stringify(stored), { secret: true });
}
