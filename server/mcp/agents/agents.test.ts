/*
 * Checks the setup of agents against real files: a temporary home folder is filled, a client
 * manager works in it, and the test reads back what is on disk. Most of what matters is what stays
 * the same, so many tests compare the whole text after switching the entry on and off, or after a
 * refusal. A manager remembers what it wrote, while a fresh one needs isFormerToken to know an
 * entry with an earlier token as ours. The last tests cover the installed guide and the worker
 * thread, which take other ways in than openHome's manager.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MCP_CLIENTS, type McpClientId } from '../../../shared/mcp/types.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createMcpClientThread } from './client-thread.ts';
import { createMcpClientManager } from './index.ts';
import { installMorlavexSkill } from './install-skill.ts';

/**
 * Both connections share one URL and differ in their token, so a move from one to the other stands
 * for a changed token at the same address.
 */
const connection = { token: 'a'.repeat(64), url: 'http://127.0.0.1:31415/mcp' };
const other = { ...connection, token: 'b'.repeat(64) };

/**
 * Fills a new home folder with files, named by their path within it, and builds a manager for it.
 * Platform and environment are passed in, so the result doesn't depend on the machine that runs
 * the tests. A test that needs a second manager without the first one's memory builds it from the
 * returned options.
 */
function openHome(files: Record<string, string> = {}, env: NodeJS.ProcessEnv = {}) {
  const homeDir = temporaryFolder('mcp-home');
  const path = (name: string) => join(homeDir, name);
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(path(name)), { recursive: true });
    writeFileSync(path(name), text);
  }
  const options = { homeDir, env, platform: 'linux' } as const;
  const manager = createMcpClientManager(options);
  // The status depends on the connection asked about: the same file can be installed for one token
  // and not for the other.
  const status = (id: McpClientId, at = connection) =>
    manager.list(at).find((agent) => agent.id === id)!;
  return {
    homeDir,
    path,
    manager,
    status,
    options,
    read: (name: string) => readFileSync(path(name), 'utf8'),
    // Counts the backups directly in this folder. It throws if the folder doesn't exist, so a
    // count of 0 also proves that the folder is there.
    backups: (folder: string) =>
      readdirSync(path(folder)).filter((name) => name.endsWith('.bak')).length,
  };
}

test.each(MCP_CLIENTS)('$name learns the way, also a new one, and forgets it', ({ id, name }) => {
  const { manager, status } = openHome();
  expect(status(id)).toMatchObject({ name, supported: true, status: 'not_installed' });
  expect(manager.set(id, true, connection)).toMatchObject({ installed: true, enabled: true });
  const { configPath = '', paths = [] } = status(id);
  // The files hold the token, so nobody but their owner may read them. An empty list would pass
  // here, but fails two lines further down, where the last path is read.
  expect(paths.every((path) => (statSync(path).mode & 0o777) === 0o600)).toBe(true);
  expect(configPath).toBeTruthy();
  // With the s flag the dot also crosses line ends, so this asks for the address anywhere in the
  // file and a line end as its very last character.
  expect(readFileSync(paths.at(-1)!, 'utf8')).toMatch(/127\.0\.0\.1:31415\/mcp.*\n$/s);

  // The entry still has the first token here. The manager can replace it without isFormerToken
  // because it wrote that entry itself.
  manager.reconcile([id], other);
  expect(status(id, other)).toMatchObject({ installed: true });
  // An entry with the new token no longer counts as installed for the old one.
  expect(status(id)).toMatchObject({ installed: false });
  expect(manager.set(id, false, other)).toMatchObject({
    installed: false,
    status: 'not_installed',
  });
});

// The last two texts of each case are an edit by hand: the first place where the one occurs is
// replaced by the other, which switches our entry off in that file's own way.
test.each<[McpClientId, string, string, string]>([
  ['grok-build', '.grok/config.toml', 'enabled = true', 'enabled = false'],
  ['cursor', '.cursor/mcp.json', '"url"', '"disabled": true, "url"'],
  ['dsh', '.dsh/cordis.patch.yml', 'transport:', 'enabled: false\n        transport:'],
])('%s stays as somebody has left it, with the new way', (id, file, before, after) => {
  const { manager, path, read, status, options } = openHome();
  manager.set(id, true, connection);
  const changed = read(file).replace(before, after);
  // If the text to replace were missing, replace would return the file as it was and the rest
  // would test nothing.
  expect(changed).not.toBe(read(file));
  writeFileSync(path(file), changed);
  expect(status(id).installed).toBe(false);
  // The later manager has no memory of what the first one wrote, as after a restart, so it has to
  // recognise the entry by its earlier token.
  const isFormerToken = (token: string) => token === connection.token;
  const later = createMcpClientManager({ ...options, isFormerToken });
  later.reconcile([id], other);
  expect(read(file)).toContain(other.token);
  // Covers the three notations of the cases: enabled = false, enabled: false and "disabled": true.
  expect(read(file)).toMatch(/(enabled"? ?[:=] ?false|disabled": true)/);

  later.set(id, false, other);
  // Reconciling renews an entry that is there. After a removal it must not bring the entry back.
  later.reconcile([id], other);
  expect(read(file)).not.toContain('Morlavex');
});

/**
 * These texts hold what is lost when a file is written anew from its parsed data: remarks,
 * spacing, a YAML tag and, in one case below, a number written as 0777.
 */
const CODEX = 'model = "o" # mine\n\n[mcp_servers.docs]\ncommand = "x"\n';
const CLAUDE = '{\n  // mine\n  "mcpServers": {\n    "docs": { "command": "x" }\n  }\n}\n';
const DSH = '# mine\n- insert:\n    - id: docs # why\n      name: x\n- remove: !old [a]\n';
test.each<[McpClientId, string, string]>([
  ['codex', '.codex/config.toml', CODEX],
  ['claude', '.claude.json', CLAUDE],
  ['cursor', '.cursor/mcp.json', `\uFEFF${CLAUDE}`],
  ['openclaw', '.openclaw/openclaw.json', "{ mcp: { servers: { docs: { url: 'x', } } } }\n"],
  ['hermes', '.hermes/config.yaml', 'mcp_servers:\n  # mine\n  docs:\n    url: x\nn: 0777\n'],
  ['dsh', '.dsh/cordis.patch.yml', DSH],
])('%s keeps every other letter of its configuration', (id, file, text) => {
  const { manager, read, backups } = openHome({ [file]: text });
  manager.set(id, true, connection);
  // The second call finds nothing to change, so it must not write again; the single backup below
  // shows that.
  manager.set(id, true, connection);
  expect(read(file)).toContain('docs');
  expect(read(file)).toContain('Morlavex');
  // Counted before the removal, which changes the file and so makes a backup of its own.
  expect(backups(dirname(file))).toBe(1);
  manager.set(id, false, connection);
  expect(read(file)).toBe(text);
});

test('an entry that leads elsewhere is neither replaced nor removed', () => {
  // The name is ours, but port 1 instead of 31415 marks the entry as somebody else's.
  const foreign = JSON.stringify({ mcpServers: { Morlavex: { url: 'http://127.0.0.1:1/mcp' } } });
  const { manager, read, status } = openHome({ '.cursor/mcp.json': foreign });
  // Switching off is refused too, since it would delete a connection that we didn't make.
  for (const enabled of [true, false]) {
    expect(() => manager.set('cursor', enabled, connection)).toThrow('belongs to another');
  }
  expect(read('.cursor/mcp.json')).toBe(foreign);
  // Listing reports the trouble in the status of that one agent and doesn't throw, so the other
  // agents can still be shown.
  expect(status('cursor')).toMatchObject({ status: 'error', error: expect.any(String) });
});

test('what was ours under an earlier token, or an older name, is brought up to date', () => {
  const { manager, options, read } = openHome();
  manager.set('cursor', true, other);
  const later = createMcpClientManager({
    ...options,
    isFormerToken: (token) => token === other.token,
  });
  expect(later.set('cursor', true, connection).installed).toBe(true);
  // The file now holds the first token. This fresh manager neither wrote it nor is told of earlier
  // tokens, so the entry is foreign to it.
  expect(() => createMcpClientManager(options).set('cursor', true, other)).toThrow('belongs to');

  // Puts our entry under an older name, as if it had been installed that way.
  const renamed = read('.cursor/mcp.json').replace('"Morlavex"', '"morlavex-mcp"');
  writeFileSync(join(options.homeDir, '.cursor/mcp.json'), renamed);
  later.set('cursor', true, connection);
  // The older entry must be gone and not stand beside the new one, or the agent would have two
  // connections to the same server.
  expect(Object.keys(JSON.parse(read('.cursor/mcp.json')).mcpServers)).toEqual(['Morlavex']);
});

// Each text is refused at another step. An empty list, for example, parses and passes readConfig,
// since a list is an object too, and fails when the section is looked up. In the last case the
// plugin has our ID but not our plugin name, so it isn't taken for ours, and the ID counts as in
// use.
test.each<[McpClientId, string, string, string]>([
  ['cursor', '.cursor/mcp.json', '{"a":', 'could not be parsed'],
  ['cursor', '.cursor/mcp.json', '[]', 'root must be a mapping'],
  ['cursor', '.cursor/mcp.json', '{"mcpServers":[]}', 'section is not a mapping'],
  ['codex', '.codex/config.toml', 'a = 1\na = 2\n', 'could not be parsed'],
  [
    ...(['hermes', '.hermes/config.yaml'] as const),
    ...(['a: &a {mcp_servers: {x: 1}}\n<<: *a\n', 'could not be parsed'] as const),
  ],
  ['dsh', '.dsh/cordis.patch.yml', 'a: 1\n', 'must be a YAML sequence'],
  ['dsh', '.dsh/cordis.patch.yml', '- insert: [{id: mcp-morlavex}]\n', 'already uses'],
])('%s with %s %j is left as it is', (id, file, text, message) => {
  const { manager, read } = openHome({ [file]: text });
  expect(() => manager.set(id, true, connection)).toThrow(message);
  expect(read(file)).toBe(text);
});

test('a file in another encoding than ours is left as it is', () => {
  // openHome writes text as UTF-8, so it creates an empty file and its folder here, and the raw
  // bytes follow.
  const { manager, path } = openHome({ '.codex/config.toml': '' });
  const bytes = Buffer.from('# für mich\nmodel = "o"\n', 'latin1');
  writeFileSync(path('.codex/config.toml'), bytes);
  expect(() => manager.set('codex', true, connection)).toThrow('could not be parsed');
  // Compared as bytes, because reading as text would turn the ü, the single byte 0xFC in latin1,
  // into a replacement character and could hide a change.
  expect(readFileSync(path('.codex/config.toml'))).toEqual(bytes);
});

/**
 * JSON on one line is valid YAML too, so the same entry fits the cases of both formats. It has the
 * first connection's token, by which a new manager knows it.
 */
const OWN = `{"url":"${connection.url}","headers":{"Authorization":"Bearer ${connection.token}"}}`;

// Cases found with random files: each once lost a part of the file or could not be switched off
// again.
test.each<[McpClientId, string, string, string, string?]>([
  ['cursor', 'a comma', '.cursor/mcp.json', '{"mcpServers": {"x": 1 // a, b\n}}\n'],
  [
    'cursor',
    'Windows’ line ends',
    '.cursor/mcp.json',
    '{"mcpServers": {\r\n "x": 1, // y \r\n}}\r\n',
  ],
  [
    ...(['cursor', 'remarks around ours', '.cursor/mcp.json'] as const),
    `{"mcpServers": { // a\n "Morlavex": ${OWN}, /* b */ "x": 1}}\n`,
    '{"mcpServers": { // a\n  /* b */ "x": 1}}\n',
  ],
  ['codex', 'empty lines', '.codex/config.toml', 'a = 1  \n\n\n'],
  [
    'codex',
    'Windows’ line ends',
    '.codex/config.toml',
    '[mcp_servers.x]\r\nurl = "y"\r\n\r\n# z\r\n',
  ],
  ['codex', 'a text like ours', '.codex/config.toml', "a = '''\n[mcp_servers.Morlavex]\n'''\n"],
  [
    'hermes',
    'Windows’ line ends',
    '.hermes/config.yaml',
    'mcp_servers:\r\n  x: y # z\r\na: |+\r\n  b\r\n\r\n',
  ],
  [
    ...(['hermes', 'the remark of the next', '.hermes/config.yaml'] as const),
    `mcp_servers:\n  Morlavex: ${OWN}\n  # the docs\n  docs: {url: x}\n`,
    'mcp_servers:\n  # the docs\n  docs: {url: x}\n',
  ],
  [
    ...(['hermes', 'a remark before ours', '.hermes/config.yaml'] as const),
    `mcp_servers: # mine\n  Morlavex: ${OWN}\nz: 1\n`,
    'mcp_servers: # mine\n  {}\nz: 1\n',
  ],
  [
    'dsh',
    'a remark',
    '.dsh/cordis.patch.yml',
    '  - insert:\n    - id: x\n    # deep\n\n  - at: top\n',
  ],
])('%s keeps %s', (id, _, file, text, without = text) => {
  const { manager, read } = openHome({ [file]: text });
  manager.set(id, true, connection);
  // Replaces the entry just written, so the text around it has to survive an insertion, a
  // replacement and a removal.
  manager.set(id, true, other);
  manager.set(id, false, other);
  // Cases without a fifth text must end as they began. Where our entry was already in the file,
  // the fifth text is what remains without it. If it was alone in its YAML section, an empty
  // mapping {} stays, since a key without a value would read as null.
  expect(read(file)).toBe(without);
});

test('no name in a file reaches into the application', () => {
  const { manager } = openHome({ '.codex/config.toml': '[__proto__]\nharmed = 1\n' });
  expect(() => manager.set('codex', true, connection)).toThrow('could not be parsed');
  // Reflect.has also looks along the prototype chain, so it would find a property that parsing had
  // put on Object.prototype.
  expect(Reflect.has({}, 'harmed')).toBe(false);
});

test('a linked configuration stays a link, and a folder is none', () => {
  const { manager, path, read, backups } = openHome({ 'dotfiles/cursor.json': '{}\n' });
  mkdirSync(path('.cursor'));
  symlinkSync(path('dotfiles/cursor.json'), path('.cursor/mcp.json'));
  manager.set('cursor', true, connection);
  // Files are replaced as a whole, which would put a plain file where the link was if the real
  // path weren't resolved first.
  expect(lstatSync(path('.cursor/mcp.json')).isSymbolicLink()).toBe(true);
  expect(read('dotfiles/cursor.json')).toContain('Morlavex');
  // The backup lies beside the real file, not beside the link.
  expect(backups('dotfiles')).toBe(1);
  // Now the link leads nowhere. It still counts as existing, so the call is refused and the link
  // is kept for when its target returns.
  renameSync(path('dotfiles'), path('unplugged'));
  expect(() => manager.set('cursor', true, connection)).toThrow('not a regular file');
  expect(lstatSync(path('.cursor/mcp.json')).isSymbolicLink()).toBe(true);
  // Makes a folder where the configuration file is expected.
  mkdirSync(path('.zcode/cli/config.json'), { recursive: true });
  expect(() => manager.set('zcode', true, connection)).toThrow('not a regular file');
});

// Each case gives the files that exist by their extension, the keys that lead to the section with
// our entry, and the files that must contain it. With both files present, both must get it.
test.each<[string, Record<string, string>, string[], string[]]>([
  [
    'both files',
    { json: '{}', jsonc: '{}' },
    ['mcp', 'servers'],
    ['opencode.json', 'opencode.jsonc'],
  ],
  ['an older file', { json: '{"provider":{}}' }, ['mcp'], ['opencode.json']],
  ['flat servers', { jsonc: '{"mcp":{"a":{"type":"local"}}}' }, ['mcp'], ['opencode.jsonc']],
])('OpenCode with %s', (_, texts, keys, names) => {
  const files = Object.entries(texts).map(([end, text]) => [
    `.config/opencode/opencode.${end}`,
    text,
  ]);
  const { manager, read } = openHome(Object.fromEntries(files));
  manager.set('opencode', true, connection);
  for (const name of names) {
    // Walks from the root down to the section, so ['mcp', 'servers'] reads data.mcp.servers.
    const section = keys.reduce(
      (data, key) => data[key],
      JSON.parse(read(`.config/opencode/${name}`)),
    );
    expect(section.Morlavex).toMatchObject({ type: 'remote', oauth: false });
    // The flat section, with one key, needs an explicit enabled field; the nested one must not
    // have it.
    expect('enabled' in section.Morlavex).toBe(keys.length === 1);
  }
});

test.each([
  [{ OPENCLAW_PROFILE: 'work' }, '.openclaw-work/openclaw.json'],
  [{ OPENCLAW_PROFILE: 'Default' }, '.clawdbot/clawdbot.json'],
  [{ OPENCLAW_CONFIG_PATH: '~/own.json' }, 'own.json'],
])('OpenClaw with %o', (env, file) => {
  // The file in the older folder exists in each case. A named profile or an explicit path goes
  // before it, while the profile Default, whatever its capitals, counts as none and leads to that
  // file.
  const { manager, path } = openHome({ '.clawdbot/clawdbot.json': '{}' }, env);
  expect(manager.set('openclaw', true, connection).configPath).toBe(path(file));
});

test('an update of Morlavex brings its extension for Pi up to date, unless that was removed', () => {
  const { manager, path, read } = openHome();
  const program = '.pi/agent/extensions/morlavex-mcp/index.ts';
  manager.set('pi', true, connection);
  const present = read(program);
  // The connection is unchanged, so the program's outdated text alone must be reason enough to
  // write it again.
  writeFileSync(path(program), '// The extension of an earlier version');
  manager.reconcile(['pi'], connection);
  expect(read(program)).toBe(present);

  // A missing program means that somebody removed it, and reconciling respects that.
  rmSync(path(program));
  manager.reconcile(['pi'], connection);
  expect(existsSync(path(program))).toBe(false);
});

test('a profile can’t lead out of the home folder', () => {
  const { status } = openHome({}, { OPENCLAW_PROFILE: '../x' });
  expect(status('openclaw')).toMatchObject({ error: 'The OpenClaw profile name is invalid.' });
});

// Root may write whatever the mode says, so the test would fail there. The call is optional
// because getuid doesn't exist on Windows.
test.runIf(process.getuid?.() !== 0)('a file that can’t be written says so', () => {
  const { manager, path } = openHome({ '.cursor/mcp.json': '{}' });
  // Mode 0500 lets the file be found and read, but no new file can be created beside it, such as a
  // backup.
  chmodSync(path('.cursor'), 0o500);
  // A folder that can't be written can't be removed either.
  onTestFinished(() => chmodSync(path('.cursor'), 0o700));
  expect(() => manager.set('cursor', true, connection)).toThrow('EACCES');
});

test('the guide is installed once more, and what somebody made of it stays beside it', () => {
  // The clock stands still, so nothing here can depend on time passing between two installs.
  vi.useFakeTimers({ now: 1 });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const { homeDir, path, read, backups } = openHome({ 'shipped.md': '# Guide' });
  const install = () => installMorlavexSkill({ homeDir, skillPath: path('shipped.md') });
  const folder = '.agents/skills/Morlavex';
  expect(install()).toEqual({ path: path(`${folder}/SKILL.md`) });
  install();
  // The second install found the same text, so it made no backup.
  expect([read(`${folder}/SKILL.md`), backups(folder)]).toEqual(['# Guide', 0]);
  writeFileSync(path(`${folder}/SKILL.md`), '# Mine');
  install();
  // A changed guide is replaced by the shipped one, and one backup appears beside it.
  expect([read(`${folder}/SKILL.md`), backups(folder)]).toEqual(['# Guide', 1]);

  const linked = openHome({ 'shipped.md': '# Guide', 'mine.md': '# Mine' });
  mkdirSync(linked.path(folder), { recursive: true });
  // Unlike a linked configuration, a linked guide is refused, and the file to which it leads must
  // keep its text.
  symlinkSync(linked.path('mine.md'), linked.path(`${folder}/SKILL.md`));
  expect(() =>
    installMorlavexSkill({ homeDir: linked.homeDir, skillPath: linked.path('shipped.md') }),
  ).toThrow('not a regular file');
  expect(existsSync(linked.path('mine.md')) && linked.read('mine.md')).toBe('# Mine');
});

test('long files of agents keep nobody waiting for this process', async () => {
  const { homeDir } = openHome({ '.cursor/mcp.json': '{"mcpServers": []}' });
  // The worker gets a copy of the environment when it starts, which happens at the first call, so
  // HOME has to be set before that.
  vi.stubEnv('HOME', homeDir);
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });
  const thread = createMcpClientThread(() => []);
  const order: string[] = [];
  const listing = thread.list(connection);
  // Runs in this thread's event loop while the worker is busy. Had the listing been done in this
  // thread, its promise would have resolved first and the list would still be empty.
  setImmediate(() => order.push('answers others'));
  const agents = await listing;
  expect(order).toEqual(['answers others']);
  expect(agents.find(({ id }) => id === 'cursor')?.error).toMatch(/not a mapping/);
  // In the worker an error becomes plain text; here it has to arrive as a rejection of the right
  // call.
  await expect(thread.set('cursor', true, connection)).rejects.toThrow('not a mapping');
  // The worker must still answer after a call that failed.
  expect(await thread.set('kimi-code', true, connection)).toMatchObject({ installed: true });
});
