import { format } from 'node:util';

const LEVELS = ['debug', 'log', 'info', 'warn', 'error'] as const;
const SECRET_NAME = /KEY|TOKEN|SECRET|PASSWORD|CREDENTIAL|SERVICE_ACCOUNT/;
/** Shorter values are not treated as secrets: they are ordinary settings, or part of many lines. */
const SHORTEST_SECRET = 12;

const TRACES: [RegExp, string][] = [
  // Signed links, keys and tokens are in the query of an address; a proxy's password is before the
  // host.
  [/(:\/\/)[^\s/?#@"']+@/gi, '$1'],
  [/(:\/\/[^\s?"'<>]+\?)[^\s"'<>]*/gi, '$1…'],
  [/(\bBearer\s+)[\w.~+/=-]{8}[\w.~+/=-]*/gi, '$1…'],
  [/\bsk-[\w.-]{8}[\w.-]*/g, 'sk-…'],
  [/\beyJ[\w-]{8}[\w-]*\.[\w-]+\.[\w-]*/g, 'eyJ…'],
];

/** A log line in which secrets are replaced by "…". */
export function withoutSecrets(line: string, env: NodeJS.ProcessEnv = process.env) {
  let rest = line;
  for (const [name, value = ''] of Object.entries(env)) {
    if (value.length >= SHORTEST_SECRET && SECRET_NAME.test(name) && rest.includes(value)) {
      rest = rest.replaceAll(value, '…');
    }
  }
  return TRACES.reduce((text, [trace, mark]) => text.replace(trace, mark), rest);
}

/** Removes secrets from everything that this process logs from now on. */
export function keepSecretsOutOfLog(log: Console = console) {
  for (const level of LEVELS) {
    const write = log[level].bind(log);
    log[level] = (...parts: unknown[]) => write(withoutSecrets(format(...parts)));
  }
}
