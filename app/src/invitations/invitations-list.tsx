/*
 * Draws the invitations a person has received, with buttons to accept, decline or block, and a
 * retry line for invitations they sent themselves. The list holds one note and gives its setter to
 * the rows, so a failure in any row appears once, below them all. A row locks itself while its
 * answer is pending, calls the action by its key and turns a rejection into that note. Rows are
 * not removed here: one goes away when the caller passes a list without it.
 */
import { useState } from 'preact/hooks';
import { messageOf } from '../../../lib/message-of.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../lib/ui/menu.tsx';
import { PersonAvatar } from '../account/profile/person-avatar.tsx';
import { shortNpub } from '../account/short-npub.ts';
import { MetLine } from '../people/met-line.tsx';
import type { MetInRoom } from '../people/pane/host.ts';
import type { PersonPicture } from '../pictures/people-pictures.ts';
import { NOT_CONFIRMED } from './tell-of-invitation.ts';

/** Name and picture only of somebody whom this person knows. */
export type ShownInvitation = {
  readonly roomId: string;
  readonly sender: string;
  readonly name: string | null;
  readonly picture: PersonPicture | null;
  /** What a stranger is called in a room of this person’s. */
  readonly met: MetInRoom | null;
  /** When it was sent, as people read it. */
  readonly time: string;
};

/** Each rejects with the sentence to show. */
export type InvitationActions = {
  accept(invitation: ShownInvitation): Promise<void>;
  decline(invitation: ShownInvitation): Promise<void>;
  declineAndBlock(invitation: ShownInvitation): Promise<void>;
};

type ListProps = {
  readonly invitations: readonly ShownInvitation[];
  readonly actions: InvitationActions;
  /** Tries the person's own once more, when some have reached nobody. */
  readonly retry: (() => void) | null;
};

/** What others would like this person to open, and whether the person's own invitations are on their way. */
export function ChatInvitationsList({ invitations, actions, retry }: ListProps) {
  const [note, say] = useState('');
  // A note or a retry keeps the section on screen even with no invitations, so a failure stays
  // readable after its row has gone.
  if (invitations.length === 0 && !note && !retry) return null;
  return (
    <section id="chatInvitations" class="invitations" aria-labelledby="invitationsTitle">
      <h3 id="invitationsTitle" class="list-heading">
        Invitations
      </h3>
      <ul>
        {invitations.map((invitation) => (
          <Invitation key={invitation.roomId} invitation={invitation} actions={actions} say={say} />
        ))}
      </ul>
      {retry && (
        <p class="hint" role="status">
          {NOT_CONFIRMED}{' '}
          <button class="link-button" type="button" onClick={retry}>
            Retry
          </button>
        </p>
      )}
      {note && (
        <p class="error" role="alert">
          {note}
        </p>
      )}
    </section>
  );
}

type InvitationProps = {
  readonly invitation: ShownInvitation;
  readonly actions: InvitationActions;
  /**
   * An empty string takes the note away.
   */
  say(note: string): void;
};

const NOT_CLEARED = 'That invitation could not be cleared. Try again.';

function Invitation({ invitation, actions, say }: InvitationProps) {
  const [isBusy, setBusy] = useState(false);
  const { sender, picture, met, time } = invitation;
  // A name the person knows wins over the one met in a room. With name null and met named Jonas,
  // the row says Jonas; with both null it says Somebody.
  const name = invitation.name ?? met?.name ?? 'Somebody';

  // Picks the action by its key, so each member of InvitationActions must work with the invitation
  // as its only argument.
  async function answer(how: keyof InvitationActions, otherwise = NOT_CLEARED): Promise<void> {
    // The menu stays enabled while the row is busy, so this line is what stops its entry from
    // sending a second answer.
    if (isBusy) return;
    setBusy(true);
    // Clears the note for the whole list, including one that another row left.
    say('');
    try {
      await actions[how](invitation);
    } catch (error) {
      // An error without a message gives an empty string, which would show nothing; the sentence
      // for this action takes its place.
      say(messageOf(error) || otherwise);
    }
    // Runs after success as well as failure, so a row that is still listed can be used again.
    setBusy(false);
  }

  return (
    <li class="invitation">
      <PersonAvatar pubkey={sender} name={name} picture={picture} />
      <p>
        <bdi>{name}</bdi> invited you to a private chat
      </p>
      <MetLine met={met} />
      <p class="hint">Sealed for you · {time}</p>
      {/* anybody can call themselves like a friend */}
      <p class="hint">{shortNpub(sender)}</p>
      <div class="invitation-buttons">
        <button
          type="button"
          disabled={isBusy}
          aria-label={`Decline private chat with ${name}`}
          onClick={() => void answer('decline')}
        >
          Decline
        </button>
        <button
          type="button"
          disabled={isBusy}
          aria-label={`Accept private chat with ${name}`}
          onClick={() => void answer('accept', 'That chat could not be opened. Try again.')}
        >
          Accept
        </button>
        <MenuButton
          id={`invitationMenu-${invitation.roomId}`}
          label={`More for the invitation from ${name}`}
          class="icon-button"
          sections={() => [
            [{ label: `Decline and block ${name}`, danger: true, run: () => void answer('declineAndBlock') }],
          ]}
        >
          <Icon name="more" />
        </MenuButton>
      </div>
    </li>
  );
}
