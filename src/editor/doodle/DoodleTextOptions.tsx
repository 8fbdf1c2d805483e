/*
 * Offers size, font, alignment and automatic width for texts as rows of toggle buttons. Nothing is
 * kept here: the pressed state comes from `settings`, and a click sends only the setting that it
 * changes to `onChange`. The lists give the rows their order, their labels and their values.
 */
import { AlignCenter, AlignLeft, AlignRight, MoveHorizontal } from 'lucide-react';
import type { ReactNode } from 'react';
import styles from './doodle-controls.module.css';
import type { DoodleSettingsProps } from './doodle-tools.ts';
import { keepFocus } from './keep-focus.ts';
import { TEXT_FONT_STACKS } from './text-style.ts';

/**
 * `as const` keeps each value as a literal type, so it fits the text settings without a cast. The
 * values are also part of the test ids.
 */
const SIZES = [
  { value: 'small', face: 'S', label: 'Small text size' },
  { value: 'medium', face: 'M', label: 'Medium text size' },
  { value: 'large', face: 'L', label: 'Large text size' },
  { value: 'extra-large', face: 'XL', label: 'Extra large text size' },
] as const;

/**
 * Each value is also a key of `TEXT_FONT_STACKS`, by which a button shows its sample in its own
 * font.
 */
const FAMILIES = [
  { value: 'handwriting', label: 'Handwriting text family' },
  { value: 'sans', label: 'Sans text family' },
  { value: 'serif', label: 'Serif text family' },
  { value: 'mono', label: 'Mono text family' },
] as const;

const ALIGNMENTS = [
  { value: 'left', label: 'Left text alignment', Icon: AlignLeft },
  { value: 'center', label: 'Center text alignment', Icon: AlignCenter },
  { value: 'right', label: 'Right text alignment', Icon: AlignRight },
] as const;

const ICON = 15;

/**
 * A click on a chosen size, font or alignment sends the same value again, so one option per row
 * stays chosen. Automatic size is the exception, as it sends the opposite of its present value.
 * The names of all four settings begin with `text`, by which `applyDoodleSettings` knows that a
 * selected text must be restyled too.
 */
export const DoodleTextOptions = ({ settings, onChange }: DoodleSettingsProps) => (
  <fieldset
    className={styles.textOptions}
    aria-label="Text options"
    data-testid="image-edit-doodle-text-options"
  >
    <fieldset aria-label="Text size">
      {SIZES.map(({ value, face, label }) => (
        <Option
          key={value}
          label={label}
          testId={`size-${value}`}
          isChosen={settings.textSize === value}
          onClick={() => onChange({ textSize: value })}
        >
          {face}
        </Option>
      ))}
    </fieldset>
    <fieldset aria-label="Text family">
      {FAMILIES.map(({ value, label }) => (
        <Option
          key={value}
          label={label}
          testId={`family-${value}`}
          isChosen={settings.textFamily === value}
          onClick={() => onChange({ textFamily: value })}
        >
          <span style={{ fontFamily: TEXT_FONT_STACKS[value] }}>Aa</span>
        </Option>
      ))}
    </fieldset>
    <fieldset aria-label="Text alignment">
      {ALIGNMENTS.map(({ value, label, Icon }) => (
        <Option
          key={value}
          label={label}
          testId={`align-${value}`}
          isChosen={settings.textAlign === value}
          onClick={() => onChange({ textAlign: value })}
        >
          <Icon size={ICON} aria-hidden />
        </Option>
      ))}
      <Option
        label="Auto text size"
        testId="auto-size"
        isChosen={settings.textAutoSize}
        onClick={() => onChange({ textAutoSize: !settings.textAutoSize })}
      >
        <MoveHorizontal size={ICON} aria-hidden />
      </Option>
    </fieldset>
  </fieldset>
);

interface OptionProps {
  label: string;
  testId: string;
  isChosen: boolean;
  onClick(): void;
  children: ReactNode;
}

/**
 * The face is hidden from screen readers, so `title` gives the button its name as well as its
 * tooltip. `onClick` stands after the `keepFocus` props, so none of them can replace it.
 */
const Option = ({ label, testId, isChosen, onClick, children }: OptionProps) => (
  <button
    type="button"
    className={styles.option}
    aria-pressed={isChosen}
    title={label}
    data-testid={`image-edit-doodle-text-${testId}`}
    {...keepFocus}
    onClick={onClick}
  >
    <span aria-hidden>{children}</span>
  </button>
);
