/*
 * Draws the page about one person: who they are, the chat and rooms in common, the invitations,
 * and then what can be done. Everything arrives through props already worked out, even the day of
 * an invitation as text, and presses leave through callbacks. An empty list or a chat that is null
 * takes its whole section away, heading included. Part frames these sections, and RoomRow serves
 * both the private chat and the shared rooms.
 */
import type { ComponentChildren } from 'preact';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { npubOf, shortNpub } from '../../account/short-npub.ts';
import type { PersonPicture } from '../../pictures/people-pictures.ts';
import type { CheckLabel } from '../check-line.ts';
import type { ChatWithPerson, SentInvitation, SharedRoom } from './host.ts';
import type { PersonActions } from './person-bar.tsx';
import { CheckedMark } from './person-row.tsx';

export type PersonInfoProps = {
  readonly pubkey: string;
  readonly name: string;
  readonly picture: PersonPicture | null;
  readonly isRequest: boolean;
  readonly isChecked: boolean;
  /**
   * May be empty. The page then shows the short key alone, without the dot that would join the
   * two.
   */
  readonly subtitle: string;
  /** How the last action went. */
  readonly note: string;
  /**
   * Only the title and open are taken from it. Its row gets the person's key as roomId, so the
   * avatar is drawn from that key.
   */
  readonly chat: ChatWithPerson | null;
  readonly rooms: readonly SharedRoom[];
  /**
   * The rows are keyed by roomId, so a room should occur only once in this list. An empty day
   * leaves out both the day column and its part of the spoken label.
   */
  readonly invitations: readonly (SentInvitation & { readonly day: string })[];
  /**
   * The status ends up in a class name of the row, so its values are tied to the styles. The line
   * is shown only while no obstacle takes its place.
   */
  readonly check: Pick<CheckLabel, 'status'> & { readonly line: string };
  readonly isBusy: boolean;
  readonly obstacle: string | null;
  /**
   * The cards are keyed by label here, so their labels must differ. Being busy disables the word
   * check and blocking, but not the cards.
   */
  readonly actions: Pick<PersonActions, 'checkWords' | 'cards' | 'block'>;
  close(): void;
};

/** What there is to know about somebody, beside what the two have written. */
export function PersonInfo({ pubkey, name, picture, isRequest, chat, rooms, invitations, ...more }: PersonInfoProps) {
  // For a request, the word check and the cards are left out whatever actions holds, and the
  // avatar gets 'Somebody' instead of the name. Blocking stays available.
  const { isChecked, subtitle, note, check, isBusy, obstacle, actions, close } = more;
  return (
    <div class="sheet-page">
      <div class="sheet-head">
        <button class="link-button with-icon" type="button" onClick={close}>
          <Icon name="back" />
          Back to <bdi>{name}</bdi>
        </button>
      </div>
      <div class="sheet-body">
        <div class="room-card">
          <PersonAvatar pubkey={pubkey} name={isRequest ? 'Somebody' : name} picture={picture} />
          <div>
            <h2 id="peopleInfoTitle" tabIndex={-1} dir="auto">
              {name}
            </h2>
            <p class="hint with-mark">
              {isChecked && <CheckedMark />}
              <span title={npubOf(pubkey)}>{[subtitle, shortNpub(pubkey)].filter(Boolean).join(' · ')}</span>
            </p>
            <p id="peopleActionNote" class="hint" role="status">
              {note}
            </p>
          </div>
        </div>
        {chat && (
          <Part title="Private chat">
            <RoomRow roomId={pubkey} title={chat.title} open={chat.open} />
          </Part>
        )}
        {rooms.length > 0 && (
          <Part id="peopleSharedRooms" title="Rooms you share">
            {rooms.map((room) => (
              <RoomRow key={room.roomId} {...room} />
            ))}
          </Part>
        )}
        {invitations.length > 0 && (
          <Part id="peopleSentInvitations" title="Invitations">
            {invitations.map((invitation) => (
              <InvitationRow key={invitation.roomId} name={name} invitation={invitation} />
            ))}
          </Part>
        )}
        <div class="rows">
          {!isRequest && actions.checkWords && (
            <button
              id="peopleCheckWords"
              class={`row check-${check.status}`}
              type="button"
              disabled={isBusy || obstacle !== null}
              onClick={actions.checkWords}
            >
              <span class="row-icon">
                <Icon name="shield" />
              </span>
              <span class="row-title">Check words together</span>
              <span class="row-line">{obstacle ?? check.line}</span>
            </button>
          )}
          {!isRequest &&
            actions.cards.map(({ label, icon, run }) => (
              <button key={label} class="row" type="button" onClick={run}>
                <span class="row-icon">
                  <Icon name={icon} />
                </span>
                <span class="row-title">{label}</span>
              </button>
            ))}
          <button id="peopleBlock" class="row danger" type="button" disabled={isBusy} onClick={actions.block}>
            <span class="row-icon">
              <Icon name="block" />
            </span>
            <span class="row-title">
              Block <bdi>{name}</bdi>
            </span>
            <span class="row-line">
              They can’t invite you or ask to join your rooms on this device. They aren’t told.
            </span>
          </button>
        </div>
      </div>
    </div>
  );
}

/**
 * The id goes on the element around the rows, not on the section, so a lookup by it finds the rows
 * without their heading.
 */
type PartProps = { readonly id?: string; readonly title: string; readonly children: ComponentChildren };

const Part = ({ id, title, children }: PartProps) => (
  <section class="rows" aria-label={title}>
    <div class="rows-head">
      <h3>{title}</h3>
    </div>
    <div id={id}>{children}</div>
  </section>
);

const RoomRow = ({ roomId, title, open }: SharedRoom) => (
  <button class="row" type="button" onClick={open}>
    <RoomAvatar roomId={roomId} title={title} />
    <span class="row-title" dir="auto">
      {title}
    </span>
    <span class="row-end">
      <Icon name="chevron" />
    </span>
  </button>
);

type InvitationRowProps = {
  readonly name: string;
  /**
   * Taken from the props by index, so the day that is added to SentInvitation there comes along
   * without a second declaration.
   */
  readonly invitation: PersonInfoProps['invitations'][number];
};

/**
 * The label replaces the button's content for a screen reader, so it has to carry all the text
 * that the row shows. For Ann, the title 'Chess', not joined and an empty day give 'Chess, You
 * invited Ann · Sent, not joined yet', because the filter drops the empty day before the join.
 */
const InvitationRow = ({ name, invitation: { title, joined, day, open } }: InvitationRowProps) => {
  const line = `You invited ${name} · ${joined ? 'Joined' : 'Sent, not joined yet'}`;
  return (
    <button class="row" type="button" aria-label={[title, line, day].filter(Boolean).join(', ')} onClick={open}>
      <span class="row-icon">
        <Icon name="mail" />
      </span>
      <span class="row-title" dir="auto">
        {title}
      </span>
      {day && <span class="row-side">{day}</span>}
      <span class="row-line">{line}</span>
    </button>
  );
};
