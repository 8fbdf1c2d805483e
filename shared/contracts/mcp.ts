import type { McpHostState } from '../mcp/types.ts';
import { anyObject, once, type RequestContracts, repeatable, typed } from './request.ts';

/** The handlers check these payloads themselves, and word their own refusals. */
export const mcpRequests = {
  'mcp-state': {
    payload: anyObject,
    answer: typed<McpHostState>(),
    delivery: repeatable,
  },
  'mcp-configure': {
    payload: anyObject,
    answer: typed<McpHostState>(),
    delivery: once,
  },
  'mcp-set-agent': {
    payload: anyObject,
    answer: typed<McpHostState>(),
    delivery: once,
  },
  'mcp-rotate-token': {
    payload: anyObject,
    answer: typed<McpHostState>(),
    delivery: once,
  },
  'mcp-install-skill': {
    payload: anyObject,
    answer: typed<{ path: string }>(),
    delivery: once,
  },
  'mcp-ready': {
    payload: anyObject,
    answer: typed<{ ok: true }>(),
    delivery: repeatable,
  },
  'mcp-claim': {
    payload: anyObject,
    /** `ok` says whether the host still waits for that request. */
    answer: typed<{ ok: boolean }>(),
    delivery: once,
  },
  'mcp-reply': {
    payload: anyObject,
    answer: typed<{ ok: true }>(),
    delivery: once,
  },
} satisfies RequestContracts;
