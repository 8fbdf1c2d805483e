/**
 * Holds the limits of the panel's width and fits a wanted width into them.
 */
export const AGENT_PANEL_DEFAULT_WIDTH = 440;
export const AGENT_PANEL_MIN_WIDTH = 340;
export const AGENT_PANEL_MAX_WIDTH = 720;
const WINDOW_MARGIN = 16;

export const clampAgentPanelWidth = (width: number, windowWidth: number) => {
  const room = Math.min(AGENT_PANEL_MAX_WIDTH, windowWidth - WINDOW_MARGIN);
  // In a window 300 wide, `room` is 284, yet the result is 340.
  const greatest = Math.max(AGENT_PANEL_MIN_WIDTH, room);
  return Math.min(Math.max(width, AGENT_PANEL_MIN_WIDTH), greatest);
};
