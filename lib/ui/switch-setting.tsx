/*
 * Draws one setting as a labelled checkbox that is announced as a switch, with its hint and
 * further controls after it. It keeps no state of its own: `isOn` comes from the parent, and
 * `choose` hands back the value that the person's change gave the checkbox.
 */
import type { ComponentChildren } from 'preact';

type SwitchSettingProps = {
  /**
   * Must be unique in the page, because the label and the hint are both tied to the switch through
   * it.
   */
  readonly id: string;
  readonly label: string;
  /** Absent or false where the label says enough. */
  readonly hint?: string | false;
  /** Further controls of this setting, below the label. */
  readonly children?: ComponentChildren;
  readonly isOn: boolean;
  readonly disabled?: boolean;
  choose(on: boolean): void;
};

export const SwitchSetting = ({ id, label, hint, children, isOn, disabled, choose }: SwitchSettingProps) => (
  <div class="setting">
    <label for={id}>{label}</label>
    <input
      id={id}
      class="switch"
      type="checkbox"
      role="switch"
      aria-describedby={hint ? `${id}Hint` : undefined}
      checked={isOn}
      aria-checked={isOn}
      disabled={disabled}
      onChange={({ currentTarget }) => choose(currentTarget.checked)}
    />
    {hint && (
      <p id={`${id}Hint`} class="hint">
        {hint}
      </p>
    )}
    {children}
  </div>
);
