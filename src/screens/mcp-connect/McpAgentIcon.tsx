/*
 * Finds the mark for an agent id and draws it at the wanted size. The imports bring each SVG as
 * text through "?raw", and one agent without a file gets a letter drawn in code.
 */
import amp from '@lobehub/icons-static-svg/icons/amp.svg?raw';
import claude from '@lobehub/icons-static-svg/icons/claude.svg?raw';
import codex from '@lobehub/icons-static-svg/icons/codex.svg?raw';
import cursor from '@lobehub/icons-static-svg/icons/cursor.svg?raw';
import dsh from '@lobehub/icons-static-svg/icons/deepseek.svg?raw';
import grokBuild from '@lobehub/icons-static-svg/icons/grok.svg?raw';
import hermes from '@lobehub/icons-static-svg/icons/hermesagent.svg?raw';
import kimiCode from '@lobehub/icons-static-svg/icons/kimi.svg?raw';
import minimaxCode from '@lobehub/icons-static-svg/icons/minimax.svg?raw';
import openclaw from '@lobehub/icons-static-svg/icons/openclaw.svg?raw';
import opencode from '@lobehub/icons-static-svg/icons/opencode.svg?raw';
import pi from '@lobehub/icons-static-svg/icons/pi.svg?raw';
import zcode from '@lobehub/icons-static-svg/icons/zai.svg?raw';
import type { McpClientId } from '../../../shared/mcp/types.ts';
import { DrawnMark } from '../../ui/drawn-mark.tsx';

/**
 * Excluding that one id makes the compiler ask for a drawing for each other client, so a new
 * client can't be forgotten here.
 */
const MARKS: Record<Exclude<McpClientId, 'prime-agent'>, string> = {
  codex,
  claude,
  'grok-build': grokBuild,
  cursor,
  opencode,
  pi,
  hermes,
  openclaw,
  'kimi-code': kimiCode,
  dsh,
  'minimax-code': minimaxCode,
  zcode,
  amp,
};

/**
 * The component takes any string as an id. A Map answers undefined for an unknown one, where a
 * plain object would also find inherited names such as "constructor".
 */
const drawings = new Map<string, string>(Object.entries(MARKS));

/** The logo of an outside agent, or that of its maker. */
export function McpAgentIcon({ id, size = 24 }: { id: string; size?: number }) {
  // Handled before the lookup, since the map has no entry for it. An unknown id finds no drawing
  // and renders nothing.
  if (id === 'prime-agent') return <LetterP size={size} />;
  const drawing = drawings.get(id);
  return drawing && <DrawnMark drawing={drawing} size={size} />;
}

/** A drawn "P", since the icon set has no logo for this agent. */
const LetterP = ({ size }: { size: number }) => (
  <svg
    aria-hidden
    width={size}
    height={size}
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth="1.6"
  >
    <rect x="1" y="1" width="22" height="22" rx="5" />
    <path d="M9.2 17.5v-11h3.6a3.2 3.2 0 0 1 0 6.4H9.2" />
  </svg>
);
