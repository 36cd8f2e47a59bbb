/*
 * Draws one button row from its props, with an icon in front and a chevron at the end, and calls
 * go when pressed. It keeps no state.
 */
import type { IconName } from '../../../lib/ui/icon-drawings.ts';
import { Icon } from '../../../lib/ui/icons.tsx';

type WayProps = {
  readonly id?: string;
  readonly icon: IconName;
  readonly title: string;
  /**
   * An empty string is left out just like a missing line, so no empty span is drawn.
   */
  readonly line?: string | undefined;
  go(): void;
};

/** A row that leads to a page or a dialog. */
export const Way = ({ id, icon, title, line, go }: WayProps) => (
  <button id={id} class="row" type="button" onClick={go}>
    <span class="row-icon">
      <Icon name={icon} />
    </span>
    <span class="row-title">{title}</span>
    {line && (
      <span class="row-line" dir="auto">
        {line}
      </span>
    )}
    <span class="row-end">
      <Icon name="chevron" />
    </span>
  </button>
);
