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
  /** The page of the settings to which the row leads. A person who comes back from there finds the focus here. */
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
