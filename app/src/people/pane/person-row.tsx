/*
 * Draws one person as a row of the list and decides when that row needs drawing again. A PersonRow
 * brings its texts finished; the picture is looked up through the actions while drawing. The
 * button gets one label from spoken, which stands in for its visible parts, so the unread badge is
 * hidden from screen readers.
 */
import { Component } from 'preact';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { shortCount } from '../../../../lib/ui/short-count.ts';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import type { PersonPicture } from '../../pictures/people-pictures.ts';
import type { PersonRow } from './people-sections.ts';

export type RowActions = {
  choose(pubkey: string): void;
  /** What fills a round, by where it lies. */
  pictureAt(address: string): PersonPicture | null;
};

type RowProps = {
  readonly row: PersonRow;
  readonly actions: RowActions;
  readonly isChosen: boolean;
  /** Tab leads here. */
  readonly isTabStop: boolean;
};

export class Row extends Component<RowProps> {
  /**
   * Compares field by field, since rowOf makes a new object each time. The same content draws
   * nothing; unread going from 2 to 3 draws the row again. The actions are not compared: new ones
   * alone draw nothing, and the button keeps those of the last drawing.
   */
  override shouldComponentUpdate({ row, isChosen, isTabStop }: RowProps): boolean {
    const before = this.props;
    // Strict equality is enough while the fields are strings, numbers, booleans or null. An object
    // as a field would count as changed whenever it is built anew.
    const isSame = (field: string) => row[field as keyof PersonRow] === before.row[field as keyof PersonRow];
    return isChosen !== before.isChosen || isTabStop !== before.isTabStop || !Object.keys(row).every(isSame);
  }

  override render({ row, actions, isChosen, isTabStop }: RowProps) {
    const { pubkey, title, line, time, unread, isChecked, isRequest } = row;
    const picture = row.picture === null ? null : actions.pictureAt(row.picture);
    return (
      <li class="personRow" data-person={pubkey}>
        <button
          class="row"
          type="button"
          tabIndex={isTabStop ? 0 : -1}
          aria-current={isChosen || undefined}
          aria-label={spoken(row)}
          onClick={() => actions.choose(pubkey)}
        >
          <PersonAvatar pubkey={pubkey} name={isRequest ? 'Somebody' : title} picture={picture} />
          <span class="row-title with-mark">
            <span dir="auto">{title}</span>
            {isChecked && <CheckedMark />}
          </span>
          {time && <span class="row-side">{time}</span>}
          {line && (
            <span class="row-line" dir="auto">
              {line}
            </span>
          )}
          {unread > 0 && (
            <span class={isRequest ? 'badge quiet' : 'badge'} aria-hidden="true">
              {shortCount(unread)}
            </span>
          )}
        </button>
      </li>
    );
  }
}

/** Their key was checked. */
export const CheckedMark = () => (
  <span class="checked-mark" role="img" aria-label="checked">
    <Icon name="check" />
  </span>
);

/**
 * A request is spoken without its unread count or line. Otherwise, a checked Ann with 2 unread
 * gives 'Ann, checked, 2 unread, 14:20, You: Hi'; false and empty parts drop out.
 */
function spoken({ title, line, time, unread, isChecked, isRequest }: PersonRow): string {
  const parts = isRequest
    ? [title, 'message request', time]
    : [title, isChecked && 'checked', unread > 0 && `${unread} unread`, time, line];
  return parts.filter(Boolean).join(', ');
}
