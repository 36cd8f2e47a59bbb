import type { ReactionMark } from './log-model.ts';
import { formatFullTime } from './message-time.ts';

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
  let details: HTMLElement | null = null;
  // the details belong to the item: whoever moves the pointer onto them has not left it
  const show = ({ currentTarget }: { readonly currentTarget: HTMLElement }) =>
    details?.showPopover({ source: currentTarget });
  const hide = () => details?.hidePopover();
  return (
    <li onPointerEnter={show} onPointerLeave={hide} onFocusIn={show} onFocusOut={hide}>
      <button
        type="button"
        aria-pressed={mine}
        aria-label={`${mine ? 'Remove' : 'Add'} ${emoji} reaction, ${people.length}`}
        aria-disabled={!react}
        onClick={() => react?.(emoji)}
      >
        {emoji} {people.length}
      </button>
      <div
        class="reaction-details"
        popover="hint"
        role="tooltip"
        ref={(element) => {
          details = element;
        }}
      >
        <div>
          <h3>{emoji} Reactions</h3>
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
