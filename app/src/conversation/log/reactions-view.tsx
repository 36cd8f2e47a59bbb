import { formatFullTime } from '../../../../lib/ui/dates.ts';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { Emoji } from '../../emoji/emoji.tsx';
import type { Conversation } from '../conversation.ts';
import type { ReactionMark } from './log-model.ts';
import { markDetails } from './mark-details.ts';

/** What is known of somebody, beside their name. */
export type WhoIs = Pick<Required<Conversation>, 'photoOf' | 'addressOf'>;

type ReactionsProps = {
  readonly reactions: readonly ReactionMark[];
  readonly whoIs: WhoIs;
  /** Null where nobody can react. */
  readonly react: ((emoji: string) => void) | null;
};

/** Under a message: who feels what about it. */
export const Reactions = ({ reactions, whoIs, react }: ReactionsProps) => (
  <ul class="reactions" aria-label="Message reactions">
    {reactions.map((mark) => (
      <Reaction key={mark.emoji} mark={mark} whoIs={whoIs} react={react} />
    ))}
  </ul>
);

function Reaction({ mark, whoIs, react }: Omit<ReactionsProps, 'reactions'> & { readonly mark: ReactionMark }) {
  const { emoji, mine, people } = mark;
  const { around, details } = markDetails();
  return (
    <li {...around}>
      <button
        type="button"
        aria-pressed={mine}
        aria-label={`${mine ? 'Remove' : 'Add'} ${emoji} reaction, ${people.length}`}
        aria-disabled={!react}
        onClick={() => react?.(emoji)}
      >
        <Emoji text={emoji} /> {people.length}
      </button>
      <div class="reaction-details" {...details}>
        <div>
          <h2>
            <Emoji text={emoji} /> Reactions
          </h2>
          <ul>
            {people.map(({ participant, name, sentAt, received }) => (
              <li key={participant}>
                <PersonAvatar pubkey={participant} name={name} picture={whoIs.photoOf(participant)} />
                <strong>{name}</strong>
                <Address address={whoIs.addressOf(participant)} />
                <span>
                  {received ? 'Received' : 'Reacted'} {formatFullTime(sentAt)}
                </span>
                {received && <span>Room connection; reply may still be pending.</span>}
              </li>
            ))}
          </ul>
        </div>
      </div>
    </li>
  );
}

/** Of somebody who is their domain's only one, the domain alone. */
const Address = ({ address }: { readonly address: string | null }) =>
  address && (
    <span title="This domain maps the Nostr address to this public key.">
      {address.startsWith('_@') ? address.slice(2) : address}
    </span>
  );
