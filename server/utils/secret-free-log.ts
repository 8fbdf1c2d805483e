import { format } from 'node:util';

const LEVELS = ['debug', 'log', 'info', 'warn', 'error'] as const;
const SECRET_NAME = /KEY|TOKEN|SECRET|PASSWORD|CREDENTIAL|SERVICE_ACCOUNT/;
/** Shorter values are settings, or stand in every other line. */
const SHORTEST_SECRET = 12;

const TRACES: [RegExp, string][] = [
  // Signed links, keys and tokens all travel in the query, a proxy's password before the host.
  [/(:\/\/)[^\s/?#@"']+@/gi, '$1'],
  [/(:\/\/[^\s?"'<>]+\?)[^\s"'<>]*/gi, '$1…'],
  [/(\bBearer\s+)[\w.~+/=-]{8}[\w.~+/=-]*/gi, '$1…'],
  [/\bsk-[\w.-]{8}[\w.-]*/g, 'sk-…'],
  [/\beyJ[\w-]{8}[\w-]*\.[\w-]+\.[\w-]*/g, 'eyJ…'],
];

/** A line of the log without what would open something to its reader. */
export function withoutSecrets(line: string, env: NodeJS.ProcessEnv = process.env) {
  let rest = line;
  for (const [name, value = ''] of Object.entries(env)) {
    if (value.length >= SHORTEST_SECRET && SECRET_NAME.test(name) && rest.includes(value)) {
      rest = rest.replaceAll(value, '…');
    }
  }
  return TRACES.reduce((text, [trace, mark]) => text.replace(trace, mark), rest);
}

/** From now on nothing that this process logs tells a secret, whoever writes the line. */
export function keepSecretsOutOfLog(log: Console = console) {
  for (const level of LEVELS) {
    const write = log[level].bind(log);
    log[level] = (...parts: unknown[]) => write(withoutSecrets(format(...parts)));
  }
}
