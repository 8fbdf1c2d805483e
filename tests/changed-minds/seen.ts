/** What is in the window, as the page's side reads it. */
export interface Seen {
  /** The number of steps that undo can take back. */
  steps: number;
  alerts: string[];
  /** The panel of the only selected card. */
  panel?: SeenPanel;
  /** The common model of several selected cards. */
  selection?: SeenModel;
}

export interface SeenModel {
  name: string;
  label: string;
  /** The drawing beside the name, which tells who is paid. */
  mark: string;
}

export interface SeenControl {
  testId: string;
  text: string;
  title: string;
  isOn: boolean;
  isLocked: boolean;
}

export interface SeenPanel {
  id: string;
  words: string;
  isWriting: boolean;
  /** The connected texts, and the descriptions of the references that are sent along. */
  texts: string[];
  model: SeenModel;
  controls: SeenControl[];
  notice: string;
  error: string;
  /** The cards of the sounds that are sent along. The window tells only how many they are. */
  sounds: string[];
  inputs: { id: string; label: string; picture?: string }[];
  switches: { testId: string; text: string }[];
}

export interface SeenOption {
  testId: string;
  text: string;
  mark: string;
}

const MENUS = ['node-aspect-ratio', 'node-resolution', 'node-duration', 'node-variations'];

export const isMenu = ({ testId }: SeenControl) => MENUS.includes(testId);
export const isToggle = ({ testId }: SeenControl) => testId.endsWith('-toggle');

/** What a control says. */
export const readValue = ({ testId, text, title, isOn }: SeenControl) => {
  if (testId === 'node-thinking-toggle') return title;
  return testId.endsWith('-toggle') ? `${isOn ? 'on' : 'off'}` : text;
};

export const findControl = ({ controls }: SeenPanel, name: string) =>
  controls.find(({ testId }) => testId === `node-${name}`);
