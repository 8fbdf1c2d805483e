/*
 * Shows the settings window with a sidebar of tabs and the content of the chosen one. Which tab is
 * open lives in open-state, not here: an undefined tab means that the window is closed, the
 * sidebar buttons call openSettings, and the change returns through useSettingsTab. The TABS table
 * drives both halves, giving the sidebar its buttons and the panel its heading and component.
 */
import {
  CircleUserRound,
  Gauge,
  GraduationCap,
  type LucideIcon,
  Palette,
  RefreshCw,
  ScrollText,
  Volume2,
  WalletCards,
  X,
} from 'lucide-react';
import { type ComponentType, useState } from 'react';
import { arrowsAmong } from '../../ui/arrows-among.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { ScrambleText } from '../../ui/scramble-text.tsx';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { useLingering } from '../../ui/use-lingering.ts';
import { Window, WindowTitle } from '../../ui/window.tsx';
import { AccountTab } from './AccountTab.tsx';
import { AppearanceTab } from './AppearanceTab.tsx';
import { BalanceTab } from './balance/BalanceTab.tsx';
import { LogsTab } from './logs/LogsTab.tsx';
import { closeSettings, openSettings, type SettingsTab, useSettingsTab } from './open-state.ts';
import { SoundsTab } from './SoundsTab.tsx';
import styles from './settings.module.css';
import type { TabProps } from './tab-props.ts';
import { TutorialsTab, type TutorialsTabProps } from './tutorials/TutorialsTab.tsx';
import { UpdatesTab } from './updates/UpdatesTab.tsx';
import { UsageTab } from './usage/UsageTab.tsx';

/**
 * The needs of all tabs combined. Each tab component gets the same full set and takes what it
 * uses.
 */
type SettingsProps = TabProps & TutorialsTabProps;

interface TabEntry {
  label: string;
  subtitle: string;
  Icon: LucideIcon;
  Content: ComponentType<SettingsProps>;
  /** Leaves a gap above this tab, which begins a new group. */
  startsGroup?: true;
}

/**
 * The Record type demands an entry for each SettingsTab, so a new tab without one fails to
 * compile. The order of the entries is the order in the sidebar, because Object.entries keeps the
 * order in which such text keys were written.
 */
const TABS: Record<SettingsTab, TabEntry> = {
  account: {
    label: 'Account',
    subtitle: 'Who is signed in, and what Morlavex may do for you.',
    Icon: CircleUserRound,
    Content: AccountTab,
  },
  appearance: {
    label: 'Appearance',
    subtitle: 'Personalize your canvas experience.',
    Icon: Palette,
    Content: AppearanceTab,
    startsGroup: true,
  },
  sounds: {
    label: 'Sounds',
    subtitle: 'Control app and interaction sounds.',
    Icon: Volume2,
    Content: SoundsTab,
  },
  usage: {
    label: 'Usage',
    subtitle: 'Monthly limits and reset dates.',
    Icon: Gauge,
    Content: UsageTab,
    startsGroup: true,
  },
  balance: {
    label: 'Balance',
    subtitle: 'What is left in your own provider accounts.',
    Icon: WalletCards,
    Content: BalanceTab,
  },
  logs: {
    label: 'Logs',
    subtitle: 'Review recent AI activity.',
    Icon: ScrollText,
    Content: LogsTab,
    startsGroup: true,
  },
  updates: {
    label: 'Updates',
    subtitle: 'See what is new and keep Morlavex current.',
    Icon: RefreshCw,
    Content: UpdatesTab,
  },
  tutorials: {
    label: 'Tutorials',
    subtitle: 'Learn the canvas and replay guided workflows.',
    Icon: GraduationCap,
    Content: TutorialsTab,
  },
};

/** The window with the settings, the usage, the logs and the tutorials. */
export function SettingsModal(props: SettingsProps) {
  const { tab } = useSettingsTab();
  // Keeps showing the last tab while the window closes.
  const { shown } = useLingering(tab);
  // Two values are used on purpose: tab decides at once whether the window is open, while shown
  // decides what it contains. Rendering the content from tab would empty the window as soon as
  // closing begins. The firstFocus selector points at the selected tab's button, so it depends on
  // the role and aria-selected set in TabButton.
  return (
    <Window
      isOpen={tab !== undefined}
      className={styles.panel}
      firstFocus='[role="tab"][aria-selected="true"]'
      testId="settings"
      onClose={closeSettings}
    >
      {shown && <TabsAndContent tab={shown} {...props} />}
    </Window>
  );
}

/**
 * Expects a real tab; the caller renders it just when there is one to show.
 */
function TabsAndContent({ tab, ...props }: SettingsProps & { tab: SettingsTab }) {
  // Content has to start with a capital letter, or JSX would treat it as an HTML tag. The key on
  // the scrolled container remounts it for each new tab, so the scroll position and the local
  // state of the previous tab aren't carried over.
  const { label, subtitle, Content } = TABS[tab];
  return (
    <>
      <nav className={styles.sidebar}>
        <p className={styles.caption}>Settings</p>
        <div
          role="tablist"
          aria-label="Settings"
          aria-orientation="vertical"
          onKeyDown={arrowsAmong('[role="tab"]')}
        >
          {Object.entries(TABS).map(([id, entry]) => (
            <TabButton key={id} id={id as SettingsTab} entry={entry} isActive={id === tab} />
          ))}
        </div>
      </nav>
      <section className={styles.content} role="tabpanel" aria-labelledby={`settings-tab-${tab}`}>
        <header className={styles.header}>
          <div>
            <WindowTitle>{label}</WindowTitle>
            <p className={styles.dim}>{subtitle}</p>
          </div>
          <IconButton label="Close settings" testId="settings-close" onClick={closeSettings}>
            <X size={18} aria-hidden />
          </IconButton>
        </header>
        <div className={styles.scrolled} key={tab}>
          <Content {...props} />
        </div>
      </section>
    </>
  );
}

interface TabButtonProps {
  id: SettingsTab;
  entry: TabEntry;
  isActive: boolean;
}

/**
 * The selected button alone has tabIndex 0, so the Tab key enters the list there and then leaves
 * it. Focus itself opens a tab, which means that moving the focus by keyboard also switches the
 * content. The click handler covers browsers that don't focus a button when it is clicked. The id,
 * such as settings-tab-usage, is what the panel's aria-labelledby refers to, so both must change
 * together.
 */
function TabButton({ id, entry: { label, Icon, startsGroup }, isActive }: TabButtonProps) {
  // Kept in state because ScrambleText needs it as a prop; a CSS hover rule couldn't reach it.
  const [isHovered, setHovered] = useState(false);
  const { playHoverSound } = useSounds();
  return (
    <button
      id={`settings-tab-${id}`}
      type="button"
      role="tab"
      className={styles.tab}
      tabIndex={isActive ? 0 : -1}
      aria-selected={isActive}
      data-starts-group={startsGroup}
      data-testid={`account-tab-${id}`}
      onClick={() => openSettings(id)}
      onFocus={() => openSettings(id)}
      onPointerEnter={() => {
        // The hover sound belongs to the pointer; reaching the tab by keyboard doesn't play it
        // from here.
        setHovered(true);
        playHoverSound();
      }}
      onPointerLeave={() => setHovered(false)}
    >
      <Icon size={16} aria-hidden />
      <ScrambleText text={label} hovered={isHovered} />
    </button>
  );
}
