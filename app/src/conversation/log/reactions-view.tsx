import { formatFullTime } from '../../../../lib/ui/dates.ts';
import { Emoji } from '../../emoji/emoji.tsx';
import type { ReactionMark } from './log-model.ts';
import { markDetails } from './mark-details.ts';

type ReactionsProps = {
  readonly reactions: readonly ReactionMark[];
  /** Null where nobody can react. */
  readonly react: ((emoji: string) => void) | null;
};

/** Under a message: who feels what about it. */
export const Reactions = ({ reactions, react }: ReactionsProps) => (
  <ul class="reactions" aria-label="Message reactions">
    {reactions.map((mark) => (
      <Reaction key={mark.emoji} mark={mark} react={react} />
    ))}
  </ul>
);

function Reaction({ mark, react }: Pick<ReactionsProps, 'react'> & { readonly mark: ReactionMark }) {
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
            {people.map(({ name, sentAt, received }) => (
              <li>
                <strong>{name}</strong>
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
