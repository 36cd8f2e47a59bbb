import { useEffect } from 'preact/hooks';
import type { PartProps } from '../page.ts';
import { Replaced } from '../replaced.tsx';
import { replacedText } from '../replaced-words.ts';
import type { useDraftField } from './draft-field.ts';

type ReplacedDraftProps = PartProps & {
  readonly cardId: string;
  readonly field: 'title' | 'description';
  /** What stands on the board now. The person's own words are still in their field. */
  readonly theirs: string;
  readonly draft: Pick<ReturnType<typeof useDraftField>, 'typed' | 'useMine' | 'dismiss'>;
};

/** Shows that another member has stored another text than the one that the person began to change. */
export function ReplacedDraft({ page, shown, cardId, field, theirs, draft }: ReplacedDraftProps) {
  const text = replacedText({ recordId: cardId, field, mine: draft.typed, theirs }, shown.view);
  // once, however long others go on writing
  useEffect(() => page.say(text), [page]);
  return (
    <div class="notice">
      <Replaced text={text} words={theirs} restore={shown.mayWrite ? draft.useMine : null} dismiss={draft.dismiss} />
    </div>
  );
}
