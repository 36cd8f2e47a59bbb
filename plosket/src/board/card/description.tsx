/*
 * Binds the description field of a card to a draft that stores itself through `useDraftField`.
 * When another member's text has replaced the one the draft began from, `ReplacedDraft` lets the
 * person choose, and the save button is disabled until then.
 */
import { FieldError } from '../field-error.tsx';
import { useDraftField } from './draft-field.ts';
import type { CardPartProps } from './part.ts';
import { ReplacedDraft } from './replaced-draft.tsx';

export function CardDescription({ page, shown, card }: CardPartProps) {
  const { id, description } = card;
  // On a room board a pause in typing sends nothing: the text goes when the field is left or the
  // button is pressed.
  const isRoomBoard = page.options.roomBoard === true;
  const draft = useDraftField({
    page,
    place: { boardId: page.board.boardId, cardId: id, field: 'Description' },
    stored: description,
    mayWrite: shown.mayWrite,
    // whatever is sent there stays in the room's history
    waitsForLeave: isRoomBoard,
    // `isFirst` is handed on so that `page.send` can tell the first text kept in a visit to the
    // field from those that follow it.
    send: (text, isFirst) => page.send({ type: 'updateRecordFields', id, patch: { description: text } }, isFirst),
  });
  return (
    <div class="card-part">
      <h3>Description</h3>
      <textarea
        {...draft.field}
        name="card-description"
        aria-label="Description"
        aria-describedby="card-description-error"
        autocomplete="off"
        autocapitalize="sentences"
        dir="auto"
        readOnly={!shown.mayWrite}
      />
      <FieldError id="card-description-error" text={draft.problem} />
      {draft.isReplaced && (
        <ReplacedDraft page={page} shown={shown} cardId={id} field="description" theirs={description} draft={draft} />
      )}
      {isRoomBoard && shown.mayWrite && (
        <button type="button" disabled={draft.typed === null || draft.isReplaced} onClick={draft.save}>
          Save description
        </button>
      )}
    </div>
  );
}
