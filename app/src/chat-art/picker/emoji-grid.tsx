/*
 * Draws the first `shown` choices as buttons, and one more button below while some are left. It
 * keeps no state, so the caller has to raise `shown` when `showMore` is called.
 */
import { Emoji } from '../../emoji/emoji.tsx';
import type { EmojiChoice } from './emoji-choices.ts';

type GridProps = {
  /**
   * Each emoji may stand here once, as it is the key of its button.
   */
  readonly choices: readonly EmojiChoice[];
  /** So many of them are drawn. */
  readonly shown: number;
  choose(choice: EmojiChoice): void;
  showMore(): void;
};

export const EmojiGrid = ({ choices, shown, choose, showMore }: GridProps) => (
  <>
    <div class="emoji-grid">
      {choices.slice(0, shown).map((choice) => (
        <button
          key={choice.emoji}
          type="button"
          title={choice.name}
          aria-label={`${choice.emoji} ${choice.name}`}
          onClick={() => choose(choice)}
        >
          <Emoji text={choice.emoji} use="picker" />
        </button>
      ))}
    </div>
    {choices.length > shown && (
      <button class="link-button" type="button" onClick={showMore}>
        Show more emoji ({shown} of {choices.length})
      </button>
    )}
  </>
);
