/*
 * Reads the text of live regions through a DevTools session that is opened once per page. Each
 * call of the returned function fetches the tree anew, so it tells what is there at that moment
 * and not what was there before.
 */
import type { CDPSession, Page } from 'playwright-core';

interface AccessibilityNode {
  nodeId: string;
  ignored: boolean;
  role?: { value: string };
  name?: { value: string };
  childIds?: string[];
  properties?: { name: string; value: { value: unknown } }[];
}

/**
 * What screen readers are told without being asked, from the browser's accessibility tree. That leaves
 * out everything behind an open window.
 */
export async function openEar(page: Page) {
  const browser = await page.context().newCDPSession(page);
  return () => readLiveWords(browser);
}

async function readLiveWords(browser: CDPSession) {
  const { nodes } = (await browser.send('Accessibility.getFullAXTree')) as {
    nodes: AccessibilityNode[];
  };
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  // Nodes come as a flat list linked by ids. Only text leaves give words, so a parent's name,
  // which can repeat them, isn't counted too.
  const wordsIn = ({ role, name, childIds = [] }: AccessibilityNode): string[] =>
    role?.value === 'StaticText'
      ? [name?.value ?? '']
      : childIds.flatMap((id) => wordsIn(byId.get(id) as AccessibilityNode));
  return nodes.filter(isLive).flatMap(wordsIn);
}

const isLive = ({ ignored, properties = [] }: AccessibilityNode) =>
  !ignored && properties.some(({ name, value }) => name === 'live' && value.value !== 'off');
