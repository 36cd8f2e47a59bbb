/*
 * Opens the sheet that lists who is on a board and lets each person set their own name there. For
 * whoever keeps the board it also shows requests to join, a change that is still pending, and the
 * settings for joining. Each reading gathers the data in one object, and the view draws from that.
 * Actions run through the sheet's act, and the text they return is what the person is told.
 */
import type { BoardCommand } from '../../../lib/board/commands.ts';
import type { KeeperChange } from '../../../lib/board/keeper/change.ts';
import { inspectBoardPeople, type PersonOnBoard } from '../../../lib/board/people/people.ts';
import type { Question } from '../../../lib/ui/action-dialog.tsx';
import { formatDayOfYear } from '../../../lib/ui/dates.ts';
import { avatarInitial } from '../../../lib/ui/room-avatar.tsx';
import { personName, shortKey } from '../words/person-names.ts';
import { type Acting, type OwnBoardHere, openBoardSheet } from './board-sheet.tsx';
import { keeperQuestion, pendingText } from './board-texts.ts';
import { JoiningPart, JoinRequests } from './joining-part.tsx';

type PeopleNeeds = OwnBoardHere & {
  readonly document: Document;
  readonly person: string;
  ask(question: Question): Promise<boolean>;
};

/**
 * Said when cancelling a pending change no longer succeeds.
 */
const TOO_LATE = 'It is too late for that: others may have the new key.';

/** Who is on the board. Whoever keeps it decides that here. */
export function openPeople({ document, session, served, clock, person, ask }: PeopleNeeds): Promise<void> {
  // Present only for whoever keeps the board. Everything that decides about others hangs on it,
  // here and in the view.
  const { kept } = served;
  // Looks at the snapshot on each call, so a changed name shows at the next drawing.
  const nameOf = (pubkey: string) => personName(pubkey, session.snapshot().memberNames);

  // Reviews the change first, because the question tells what it would lead to, and carries it out
  // only after a yes. The empty text means there is nothing to report, whether it was declined or
  // done; a pending change shows up as its own notice.
  async function change(wanted: KeeperChange): Promise<string> {
    if (!kept) return '';
    const question = keeperQuestion(wanted, await kept.review(wanted), nameOf);
    if (await ask(question)) await kept.change(wanted);
    return '';
  }

  // Goes back to joining by link. Unlike the other changes this one asks no question first, and
  // its message tells that the link is a new one.
  async function openToLink(): Promise<string> {
    await kept?.approvals.useJoinLink();
    return 'The board gets a new link, by which everybody can join.';
  }

  // Sets the name under the person's own key, so nobody else can be renamed from here.
  async function rename(name: string): Promise<string> {
    await session.dispatch({ type: 'setMemberName', pubkey: person, name } satisfies BoardCommand);
    return 'Everybody on the board sees this name.';
  }

  return openBoardSheet({
    document,
    session,
    served,
    clock,
    id: 'board-people',
    title: 'People',
    // For somebody who does not keep the board, requests become an empty list and pending becomes
    // null, so the view needs no further case for them.
    async read() {
      const { people, mode } = await inspectBoardPeople(session, person);
      return {
        people,
        mode,
        requests: (await kept?.approvals.waiting()) ?? [],
        pending: (await kept?.pending()) ?? null,
        ownName: session.snapshot().memberNames[person],
      };
    },
    // While a change is pending, no one can be removed and the joining settings are disabled, so a
    // second change cannot start from here on top of it. The keeper's own row has no Remove button
    // either. The name field is keyed by the stored name, so a newly saved name replaces the
    // input.
    view: ({ people, mode, requests, pending, ownName = '' }, acting) => (
      <>
        {kept && requests.length > 0 && (
          <JoinRequests requests={requests} approvals={kept.approvals} acting={acting} nameOf={nameOf} />
        )}
        {pending && (
          <div class="notice board-notice" role="status">
            {pendingText(pending, nameOf)}
            <button
              type="button"
              onClick={() => acting.act(async () => ((await kept?.cancel()) ? 'Nothing has changed.' : TOO_LATE))}
            >
              Cancel
            </button>
          </div>
        )}
        <ul class="rows">
          {people.map((each) => (
            <Person
              key={each.person}
              person={each}
              name={nameOf(each.person)}
              acting={acting}
              remove={
                kept && !each.isYou && !pending
                  ? () => acting.act(() => change({ kind: 'remove', people: [each.person] }))
                  : null
              }
            />
          ))}
        </ul>
        <p class="hint">Somebody who has only just joined may not be listed yet.</p>
        <form
          class="field"
          onSubmit={(event) => {
            // Keeps the browser from sending the form and leaving the page.
            event.preventDefault();
            const name = new FormData(event.currentTarget).get('name');
            // The check is for the type, as a form entry may also be a file or null.
            if (typeof name === 'string') acting.act(() => rename(name));
          }}
        >
          <label for="board-own-name">Your name on this board</label>
          <div class="with-button">
            <input
              key={ownName}
              id="board-own-name"
              name="name"
              defaultValue={ownName}
              maxLength={80}
              autocomplete="off"
              dir="auto"
            />
            <button type="submit">Save</button>
          </div>
        </form>
        {kept && (
          <JoiningPart
            mode={mode}
            isBusy={acting.isBusy || pending !== null}
            setMode={(next) =>
              acting.act(() => (next === 'approve' ? change({ kind: 'approval-mode' }) : openToLink()))
            }
            replaceLink={() => acting.act(() => change({ kind: 'replace-link' }))}
          />
        )}
      </>
    ),
  });
}

type PersonProps = {
  readonly person: PersonOnBoard;
  readonly name: string;
  readonly acting: Acting;
  /** Null where it is not for this person to decide, or not now. */
  readonly remove: (() => void) | null;
};

/**
 * One row of the list. The button is left out when remove is null, and merely disabled while
 * another action runs.
 */
function Person({ person: { person, isYou, isKeeper, since }, name, acting, remove }: PersonProps) {
  const key = shortKey(person);
  // The short key is added only where it is not already the name. A named member gets the key and
  // the day they joined; a keeper without a name gets just 'Keeps the board'. A missing date adds
  // nothing.
  const facts = [
    ...(name === key ? [] : [key]),
    ...(isKeeper ? ['Keeps the board'] : since ? [`Since ${formatDayOfYear(since)}`] : []),
  ];
  return (
    <li class="row">
      <span class="avatar" aria-hidden="true">
        {avatarInitial(name)}
      </span>
      <span class="row-title" dir="auto">
        {isYou ? `${name} (you)` : name}
      </span>
      <span class="row-line">{facts.join(' · ')}</span>
      {remove && (
        <button
          class="row-end danger"
          type="button"
          aria-label={`Remove ${name}`}
          disabled={acting.isBusy}
          onClick={remove}
        >
          Remove
        </button>
      )}
    </li>
  );
}
