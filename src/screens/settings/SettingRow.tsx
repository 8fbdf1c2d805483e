/*
 * Supplies the building blocks of the settings tabs: a labelled row, an on/off switch, a switch
 * with a description, and a group of picture tiles. All of them are controlled: the current value
 * comes in as a prop, a change goes out through a callback, and the display moves when the parent
 * passes the new value back. Tiles wraps native radio inputs, so grouping and keyboard behavior
 * come from the browser.
 */
import { Check } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { useReason } from '../../ui/pointer-hint.tsx';
import switches from '../../ui/switch.module.css';
import styles from './settings.module.css';

interface SettingRowProps {
  title: string;
  /** A small text beside the title. */
  remark?: string;
  text?: string;
  /**
   * Placed on the section element, not on the control inside it.
   */
  testId?: string;
  children: ReactNode;
}

/** A row with the name of a setting on the left and its control on the right. */
export const SettingRow = ({ title, remark, text, testId, children }: SettingRowProps) => (
  <section className={styles.row} aria-label={title} data-testid={testId}>
    <div>
      <h3>
        {title} {remark && <small>{remark}</small>}
      </h3>
      {text && <p className={styles.dim}>{text}</p>}
    </div>
    <div className={styles.controls}>{children}</div>
  </section>
);

interface SettingsToggleProps {
  label: string;
  isOn: boolean;
  /**
   * While true, changes are ignored but the switch can still be focused.
   */
  isBusy?: boolean;
  testId: string;
  onChange(isOn: boolean): void;
}

/**
 * The aria-disabled attribute only informs assistive technology and doesn't block clicks, so the
 * change handler has to drop them while isBusy is set. Because checked follows isOn, a dropped
 * click leaves the switch where it was.
 */
export const SettingsToggle = ({ label, isOn, isBusy, testId, onChange }: SettingsToggleProps) => (
  <input
    type="checkbox"
    role="switch"
    aria-checked={isOn}
    className={`${switches.switch} ${styles.toggle}`}
    aria-label={label}
    checked={isOn}
    // Only marked as disabled while it is being saved, so that it keeps the focus.
    aria-disabled={isBusy}
    data-testid={testId}
    onChange={({ currentTarget }) => isBusy || onChange(currentTarget.checked)}
  />
);

/** A switch with its name and a description. */
export function ToggleRow({ label, text, ...toggle }: SettingsToggleProps & { text: string }) {
  // The label is used twice: as the visible heading and, through SettingsToggle, as the accessible
  // name of the input.
  return (
    <div className={styles.toggleRow}>
      <div>
        <h4>{label}</h4>
        <p className={styles.dim}>{text}</p>
      </div>
      <SettingsToggle label={label} {...toggle} />
    </div>
  );
}

interface TilesProps<Value extends string> {
  name: string;
  value: Value;
  tiles: readonly Tile<Value>[];
  /**
   * May be left out for a group in which no tile can be picked.
   */
  onChoose?(value: Value): void;
}

export interface Tile<Value extends string> {
  value: Value;
  label: string;
  /**
   * Small text under the label, shown whether or not the tile is chosen.
   */
  note?: string;
  icon?: ReactNode;
  /** The picture above the text. */
  picture: ReactNode;
  /** The reason why the choice is disabled. */
  reason?: string;
}

/** Choices with a picture of their effect. */
export function Tiles<Value extends string>({ name, value, tiles, onChoose }: TilesProps<Value>) {
  // A unique radio name per group. Two groups with the same name would act as one, and picking a
  // tile in one could uncheck the other.
  const group = useId();
  return (
    <div className={styles.tiles} role="radiogroup" aria-label={name}>
      {tiles.map((tile) => (
        <TileButton
          key={tile.value}
          {...tile}
          group={group}
          isChosen={tile.value === value}
          onChoose={() => onChoose?.(tile.value)}
        />
      ))}
    </div>
  );
}

interface TileButtonProps extends Tile<string> {
  group: string;
  isChosen: boolean;
  /**
   * Takes no value, because Tiles has already bound the tile's own value into it.
   */
  onChoose(): void;
}

/**
 * A tile is disabled by having a reason at all: the test is against undefined, so even an empty
 * text would disable it.
 */
function TileButton({ reason, isChosen, group, value, onChoose, ...shown }: TileButtonProps) {
  // The handlers go on the label instead of the input, since the input is disabled in exactly the
  // case where there is a reason to show. The hint is rendered inside the same label.
  const { handlers, hint } = useReason(reason);
  return (
    <label className={styles.tile} data-testid={`tile-${value}`} {...handlers}>
      <input
        type="radio"
        name={group}
        value={value}
        checked={isChosen}
        disabled={reason !== undefined}
        onChange={onChoose}
      />
      <span className={styles.picture}>{shown.picture}</span>
      <span className={styles.tileWords}>
        {shown.icon}
        <span>{shown.label}</span>
        {isChosen && <Check size={10} strokeWidth={3} className={styles.check} aria-hidden />}
        {shown.note && <small>{shown.note}</small>}
      </span>
      {hint}
    </label>
  );
}
