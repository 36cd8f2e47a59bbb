import { cardPaper } from '../../../../lib/board/document/papers.ts';
import { FieldError } from '../field-error.tsx';
import { useDraftField } from './draft-field.ts';
import type { CardPartProps } from './part.ts';
import { ReplacedDraft } from './replaced-draft.tsx';

const LONGEST_TITLE = 500;

/** The note itself: its paper, and what is written on it. */
export function CardTitle({ page, shown, card }: CardPartProps) {
  const { id, title } = card;
  const draft = useDraftField({
    page,
    place: { boardId: page.board.boardId, cardId: id, field: 'Title' },
    stored: title,
    mayWrite: shown.mayWrite,
    isTrimmed: true,
    missing: 'Give the card a title.',
    send: (text, isFirst) => page.send({ type: 'updateRecordFields', id, patch: { title: text } }, isFirst),
  });
  return (
    <div class="card-part">
      {/* other parts of the page lead back here */}
      <fieldset
        id="card-detail-heading"
        class="card-note paper"
        data-paper={cardPaper(card, shown.labels)}
        aria-label={`Card: ${title}`}
        tabIndex={-1}
      >
        <textarea
          {...draft.field}
          name="card-title"
          aria-label="Title"
          aria-describedby="card-title-error"
          rows={1}
          maxLength={LONGEST_TITLE}
          // otherwise the browser remembers what was typed there
          autocomplete="off"
          autocapitalize="sentences"
          dir="auto"
          readOnly={!shown.mayWrite}
        />
      </fieldset>
      <FieldError id="card-title-error" text={draft.problem} />
      {draft.isReplaced && (
        <ReplacedDraft page={page} shown={shown} cardId={id} field="title" theirs={title} draft={draft} />
      )}
    </div>
  );
}
