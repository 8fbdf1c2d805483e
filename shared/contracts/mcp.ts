import type { z } from 'zod';
import { anyObject } from './kinds.ts';

/** The handlers check these themselves and answer in their own words. */
export const mcpContracts = {
  'mcp-state': anyObject,
  'mcp-configure': anyObject,
  'mcp-set-agent': anyObject,
  'mcp-rotate-token': anyObject,
  'mcp-install-skill': anyObject,
  'mcp-ready': anyObject,
  'mcp-claim': anyObject,
  'mcp-reply': anyObject,
} satisfies Record<string, z.ZodType>;
