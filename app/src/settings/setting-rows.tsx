import type { ComponentChildren, VNode } from 'preact';
import type { IconName } from '../../../lib/ui/icon-drawings.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import type { SettingsPageId } from './pages.ts';

type SettingsRowProps = {
  readonly icon: IconName;
  /** Stands in place of the icon. */
  readonly avatar?: VNode | false;
  readonly title: string;
  readonly line: ComponentChildren;
  readonly id?: string;
  /** When it leads to a page of the settings: whoever comes back finds the focus here. */
  readonly opens?: SettingsPageId;
  onClick(): void;
};

/** Leads to more, and says how things stand there. */
export const SettingsRow = ({ icon, avatar, title, line, id, opens, onClick }: SettingsRowProps) => (
  <button id={id} class="row" type="button" data-opens={opens} onClick={onClick}>
    {avatar || (
      <span class="row-icon">
        <Icon name={icon} />
      </span>
    )}
    <span class="row-title" dir="auto">
      {title}
    </span>
    <span class="row-line">{line}</span>
    <span class="row-end">
      <Icon name="chevron" />
    </span>
  </button>
);

type SwitchSettingProps = {
  readonly id: string;
  readonly label: string;
  /** Absent or false where the label says it all. */
  readonly hint?: string | false;
  /** What else belongs to it, below the label. */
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
