/*
 * Works out which configuration files of an agent to edit, where in them the server's entry
 * belongs and what it holds. The functions in agentTargets take a Home and return targets without
 * writing anything; a target's entry function receives the connection later, so address and token
 * needn't be known while files are located. Helpers settle the choices: existingOrFirst between
 * alternative places, hasFlatLayout between two layouts of one file, and findOpenClawFile among
 * environment variables, profiles and candidate names. Several answers depend on what is on disk
 * at the time of the call.
 */
import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { asObject } from '../../../shared/fields.ts';
import type { McpClientId, McpConnection } from '../../../shared/mcp/types.ts';
import { readConfig } from './config-file.ts';
import { describeBridge } from './stdio-bridge.ts';

/** Whose configuration files are meant (home folder and environment), and on which system. */
export interface Home {
  homeDir: string;
  env: NodeJS.ProcessEnv;
  platform: NodeJS.Platform;
}

/** One configuration file that holds an agent's entry for our server. */
export interface AgentConfigTarget {
  file: string;
  /** The sections that lead from the file's root to the entry. */
  keys: readonly string[];
  entry(connection: McpConnection): Record<string, unknown>;
  /** Whether the agent also accepts JSON5, which allows more than JSON with comments. */
  json5?: boolean;
}

const authorizationOf = ({ token }: McpConnection) => ({ Authorization: `Bearer ${token}` });

export const httpEntry = (connection: McpConnection) => ({
  url: connection.url,
  headers: authorizationOf(connection),
});

/**
 * Returns a function, so that a call such as typed({ type: 'http' }) can directly be a target's
 * entry. The url and headers are spread last and would win over fields of the same name.
 */
const typed = (fields: object) => (connection: McpConnection) => ({
  ...fields,
  ...httpEntry(connection),
});
const switchedOn = (fields: object) => (connection: McpConnection) => ({
  ...typed(fields)(connection),
  enabled: true,
});

type FindTargets = (home: Home) => AgentConfigTarget[];

/**
 * The configuration files of each agent. Pi gets an extension and DSH a plugin instead of an entry.
 */
export const agentTargets: Record<Exclude<McpClientId, 'pi' | 'dsh'>, FindTargets> = {
  codex: ({ homeDir, env }) => [
    {
      file: join(env.CODEX_HOME || join(homeDir, '.codex'), 'config.toml'),
      keys: ['mcp_servers'],
      entry: (connection) => ({ url: connection.url, http_headers: authorizationOf(connection) }),
    },
  ],
  claude: (home) => {
    // The folder is undefined outside macOS and Windows. On those two it must also exist, so a
    // computer without it gets just the target in .claude.json.
    const desktop = claudeDesktopFolder(home);
    return [
      { file: join(home.homeDir, '.claude.json'), ...mcpServers, entry: typed({ type: 'http' }) },
      ...(desktop && existsSync(desktop)
        ? [
            {
              file: join(desktop, 'claude_desktop_config.json'),
              ...mcpServers,
              entry: describeBridge,
            },
          ]
        : []),
    ];
  },
  'grok-build': ({ homeDir, env }) => [
    {
      file: join(env.GROK_HOME || join(homeDir, '.grok'), 'config.toml'),
      keys: ['mcp_servers'],
      entry: switchedOn({}),
    },
  ],
  cursor: ({ homeDir }) => [
    { file: join(homeDir, '.cursor/mcp.json'), ...mcpServers, entry: httpEntry },
  ],
  opencode: (home) => {
    const files = ['opencode.json', 'opencode.jsonc'].map((name) =>
      join(configurationHome(home), 'opencode', name),
    );
    // Each file is examined by itself, since one may hold servers directly in mcp and the other in
    // mcp.servers. The keys and the enabled field of the entry both follow that one answer and
    // have to match.
    return existingOrFirst(files).map((file) => {
      const isFlat = hasFlatLayout(readConfig(file).data);
      const remote = { type: 'remote' };
      return {
        file,
        keys: isFlat ? ['mcp'] : ['mcp', 'servers'],
        entry: (connection) => ({
          ...remote,
          ...httpEntry(connection),
          oauth: false,
          ...(isFlat && { enabled: true }),
        }),
      };
    });
  },
  hermes: ({ homeDir, env }) => [
    {
      file: join(env.HERMES_HOME || join(homeDir, '.hermes'), 'config.yaml'),
      keys: ['mcp_servers'],
      entry: httpEntry,
    },
  ],
  openclaw: (home) => [
    {
      file: findOpenClawFile(home),
      keys: ['mcp', 'servers'],
      entry: typed({ transport: 'streamable-http' }),
      json5: true,
    },
  ],
  'kimi-code': ({ homeDir, env }) => {
    // If both folders exist, both get a target; if neither does, only the first.
    const folders = [
      env.KIMI_CODE_HOME || join(homeDir, '.kimi-code'),
      env.KIMI_SHARE_DIR || join(homeDir, '.kimi'),
    ];
    return existingOrFirst(folders).map((folder) => ({
      file: join(folder, 'mcp.json'),
      ...mcpServers,
      entry: httpEntry,
    }));
  },
  'minimax-code': ({ homeDir }) => [
    {
      file: join(homeDir, '.minimax/mcp.json'),
      ...mcpServers,
      entry: switchedOn({ type: 'streamable-http' }),
    },
  ],
  zcode: ({ homeDir }) => [
    {
      file: join(homeDir, '.zcode/cli/config.json'),
      keys: ['mcp', 'servers'],
      entry: typed({ type: 'http' }),
    },
  ],
  'prime-agent': ({ homeDir }) => [
    {
      file: join(homeDir, '.prime/agent/settings.json'),
      ...mcpServers,
      entry: typed({ type: 'http' }),
    },
  ],
  amp: (home) => [
    {
      file: join(configurationHome(home), 'amp/settings.json'),
      // This is one name that contains a dot, not two sections.
      keys: ['amp.mcpServers'],
      entry: httpEntry,
    },
  ],
};

/**
 * Declared below the table that uses it. This works because the functions there read it when they
 * are called; spreading it outside a function would throw while the module loads.
 */
const mcpServers = { keys: ['mcpServers'] };

/** Replaces a tilde at the start of a path from an environment variable with the home folder. */
export function expandHome(path: string, homeDir: string) {
  if (path === '~') return homeDir;
  return path.startsWith('~/') ? join(homeDir, path.slice(2)) : path;
}

/**
 * Because of ||, an empty variable falls back to .config just as an unset one does.
 */
const configurationHome = ({ homeDir, env }: Home) =>
  env.XDG_CONFIG_HOME || join(homeDir, '.config');

function existingOrFirst(paths: readonly string[]) {
  const existing = paths.filter((path) => existsSync(path));
  return existing.length > 0 ? existing : paths.slice(0, 1);
}

function claudeDesktopFolder({ homeDir, env, platform }: Home) {
  if (platform === 'darwin') return join(homeDir, 'Library/Application Support/Claude');
  if (platform !== 'win32') return undefined;
  return join(env.APPDATA || join(homeDir, 'AppData/Roaming'), 'Claude');
}

/** Whether OpenCode's configuration has the older layout, with the servers directly in `mcp`. */
function hasFlatLayout(data: unknown) {
  const root = asObject(data) ?? {};
  const mcp = asObject(root.mcp);
  // A servers key decides for the nested layout, whatever else is there. Otherwise a provider key
  // at the root or a value in mcp of type local or remote means flat: { mcp: { a: { type: 'local'
  // } } } gives true. An empty configuration gives false.
  if (mcp?.servers !== undefined) return false;
  const isServer = (value: unknown) => ['local', 'remote'].includes(String(asObject(value)?.type));
  return root.provider !== undefined || Object.values(mcp ?? {}).some(isServer);
}

function findOpenClawFile({ homeDir, env }: Home) {
  const expanded = (path: string | undefined) => path && expandHome(path, homeDir);
  const profile = env.OPENCLAW_PROFILE?.trim() ?? '';
  // The profile becomes part of a folder name, so it must start with a letter or digit, followed
  // by at most 63 letters, digits, underscores or hyphens. 'a/b' is refused, even if another
  // variable would decide the path.
  if (profile && !/^[a-z\d][\w-]{0,63}$/i.test(profile)) {
    throw new Failure('The OpenClaw profile name is invalid.');
  }
  const home = expanded(env.OPENCLAW_HOME) || homeDir;
  const hasOwnState = profile !== '' && profile.toLowerCase() !== 'default';
  // OPENCLAW_STATE_DIR wins over the profile. Profile 'work' gives .openclaw-work in the home
  // folder. Without a profile, or with 'default' in upper or lower case, state is false and both
  // standard folders are searched.
  const state =
    expanded(env.OPENCLAW_STATE_DIR) || (hasOwnState && join(home, `.openclaw-${profile}`));
  const folders = state ? [state] : [join(home, '.openclaw'), join(home, '.clawdbot')];
  const candidates = folders.flatMap((folder) =>
    ['openclaw.json', 'clawdbot.json'].map((name) => join(folder, name)),
  );
  const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
  // A path from the environment is taken without a look at the disk. Otherwise the first candidate
  // that is a file wins, and if none is, the first name in the first folder is returned.
  return expanded(env.OPENCLAW_CONFIG_PATH) || candidates.find(isFile) || candidates[0]!;
}
