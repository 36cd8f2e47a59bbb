/*
 * Lays out an open card and gives its parts one shared way to change it. `CardDetail` makes
 * `change`, which sends a command and turns a rejection into the text of a single alert; the parts
 * get it along with the page, the view and the card. The description and the new comment use
 * `page.send` instead, so their failures reach their own fields. Controls that write are hidden or
 * disabled without `mayWrite`.
 */
import { useState } from 'preact/hooks';
import type { BoardCommand } from '../../../../lib/board/commands.ts';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../../lib/ui/menu.tsx';
import { ArchivedNote } from '../archive/archived-note.tsx';
import { FilesSection } from '../files/section.tsx';
import { isOffBoard } from '../neighbours.ts';
import type { PartProps } from '../page.ts';
import { refusalText } from '../refusals.ts';
import { cardSections, deleteCard } from './card-actions.ts';
import { CardChecklist } from './checklist.tsx';
import { CardDescription } from './description.tsx';
import { DueDate } from './due-date.tsx';
import { CardHistory } from './history.tsx';
import { CardLabels } from './labels.tsx';
import { NewLabel } from './new-label.tsx';
import type { CardPartProps } from './part.ts';
import { CardPeople } from './people.tsx';
import { PaperChoice } from './swatches.tsx';
import { TextForm } from './text-form.tsx';
import { CardTitle } from './title.tsx';

const LONGEST_COMMENT = 2000;

type CardDetailProps = PartProps & {
  readonly card: CardSnapshot;
  /** Files that are held over the card would come to it. */
  readonly isDropping: boolean;
};

/** All of a card, to be changed in place. */
export function CardDetail({ page, shown, card, isDropping }: CardDetailProps) {
  // The last refusal of a command sent by `change`. An empty string means none and hides the
  // alert.
  const [problem, setProblem] = useState('');
  const { files, discuss, agents } = page.options;
  const { mayWrite } = shown;

  // Tells by its result whether the change was kept, and does not reject when sending fails. That
  // is why event handlers can call it with `void`, while `deleteCard` waits for true before it
  // forgets drafts and closes the card.
  async function change(command: BoardCommand): Promise<boolean> {
    // Cleared before sending, so that an old refusal doesn't stand beside a new attempt, and the
    // same words count as a new alert if it fails again.
    setProblem('');
    try {
      await page.send(command);
      return true;
    } catch (error) {
      console.warn('boards: a change was not kept:', error);
      setProblem(refusalText(error));
      return false;
    }
  }

  // Made anew at each drawing, so the parts get the present card and view. Anything that runs on
  // after an `await` still holds the older ones and has to ask `page.shown()`.
  const part: CardPartProps = { page, shown, card, change };
  return (
    <section class={isDropping ? 'card-detail dropping' : 'card-detail'} aria-labelledby="card-detail-name">
      <CardHead {...part} />
      <div class="card-body">
        {isOffBoard(shown.view, card) && <ArchivedNote page={page} card={card} />}
        <CardTitle {...part} />
        <div class="card-facts-list">
          <CardColumn {...part} />
          <DueDate {...part} />
          <CardPeople {...part} />
          <CardLabels {...part} />
        </div>
        <CardDescription {...part} />
        <CardChecklist {...part} />
        {files && <FilesSection files={files} card={card} mayWrite={mayWrite} />}
        <CardHistory {...part} />
        <div class="card-rest">
          {discuss && (
            <button type="button" onClick={() => discuss(card.id)}>
              Discuss in chat
            </button>
          )}
          {agents && mayWrite && (
            <button type="button" onClick={() => agents.open(card.id)}>
              {agents.label ?? 'Ask an agent'}
            </button>
          )}
          <details class="folded">
            <summary>
              Note colour
              <Icon name="chevron" />
            </summary>
            <PaperChoice
              name="note-colour"
              label="Note colour"
              none="From labels"
              chosen={card.paper}
              disabled={!mayWrite}
              choose={(paper) => void change({ type: 'updateRecordFields', id: card.id, patch: { paper } })}
            />
          </details>
          {mayWrite && <NewLabel {...part} />}
        </div>
      </div>
      <p class="error card-problem" role="alert" hidden={!problem}>
        {problem}
      </p>
      {mayWrite && <NewComment {...part} />}
      {isDropping && <p class="drop-note">Drop to attach</p>}
    </section>
  );
}

/**
 * Holds the close button, the card's name and place, and the actions on the whole card. The
 * heading is meant for screen readers and gives the surrounding section its name by
 * `card-detail-name`, so the two ids have to stay the same.
 */
function CardHead(part: CardPartProps) {
  const { page, shown, card } = part;
  const isRoomBoard = page.options.roomBoard === true;
  // Groups may be empty, so one with an entry is looked for. A reader on a page without `cardLink`
  // and `cardItems` gets three empty groups, and no menu button.
  const hasMenu = cardSections(part).some(({ length }) => length > 0);
  const label = isRoomBoard ? 'Back to board' : 'Close';
  // Built once and put in one of two places: before the heading as "Back to board" on a room
  // board, otherwise last as "Close". The order in the markup is also the order in which the
  // keyboard reaches the buttons.
  const close = (
    <button class="icon-button" type="button" aria-label={label} title={label} onClick={() => page.open(null)}>
      <Icon name={isRoomBoard ? 'back' : 'close'} />
    </button>
  );
  return (
    <header class="card-head">
      {isRoomBoard && close}
      <h2 id="card-detail-name" class="for-ears">
        Card: {card.title}
      </h2>
      <p class="card-place" dir="auto">
        {shown.view.columns.find(({ id }) => id === card.status)?.name}
      </p>
      {shown.mayWrite && (
        <button
          class="icon-button"
          type="button"
          aria-label="Delete card"
          title="Delete this card for everyone"
          onClick={() => void deleteCard(part)}
        >
          <Icon name="trash" />
        </button>
      )}
      {hasMenu && (
        <MenuButton id="card-more" class="icon-button" label="More card actions" sections={() => cardSections(part)}>
          <Icon name="more" />
        </MenuButton>
      )}
      {!isRoomBoard && close}
    </header>
  );
}

/**
 * Moves the card by choosing a column. The command names no neighbours, as a column is all that is
 * chosen here. The choices come from `shown.lists`, while the head looks up the name in
 * `view.columns`.
 */
const CardColumn = ({ shown, card, change }: CardPartProps) => (
  <div class="card-fact">
    <label for="card-column">Column</label>
    <select
      id="card-column"
      name="card-column"
      value={card.status}
      disabled={!shown.mayWrite}
      onChange={({ currentTarget: { value } }) =>
        void change({ type: 'moveRecord', id: card.id, toColumn: value, before: null, after: null })
      }
    >
      {shown.lists.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
    </select>
  </div>
);

/**
 * Sends by `page.send` and not by `change`: that one turns a rejection into false, and the form
 * would take a refused comment for one that was posted. The author is the person of the page's
 * identity.
 */
const NewComment = ({ page, card }: CardPartProps) => (
  <TextForm
    page={page}
    cardId={card.id}
    label="New comment"
    class="comment-box"
    longest={LONGEST_COMMENT}
    isLong
    send={(text) =>
      page.send({ type: 'addComment', recordId: card.id, authorPubkey: page.identity.personPubkey, text })
    }
  >
    {(isBusy) => (
      <button class="icon-button" type="submit" aria-label="Post comment" title="Post comment" aria-disabled={isBusy}>
        <Icon name="up" />
      </button>
    )}
  </TextForm>
);
