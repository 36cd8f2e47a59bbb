/*
 * Shows the form that names a new board and picks its template, then makes the board and goes to
 * it. The name lives in the input element itself, while the progress and the problem are plain
 * variables that need a redraw to show. Submitting reads the form, trims its values and starts the
 * making, one at a time. When the host offers a chat, the form says so and the id of the new board
 * is noted for it.
 */
import { BOARD_TEMPLATES } from '../../../lib/board/create/templates.ts';
import { listDeviceBoards } from '../../../lib/board/store/boards-here.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import { boardAddress } from '../board/address.ts';
import type { PersonBoards } from '../boards/person-boards.ts';

/** Names that one press writes into the field. */
const NAMES = ['Home', 'Trip', 'Project'];
/**
 * Stands in for a name that is empty or only spaces.
 */
const NAMELESS = 'My board';

const NOT_MADE = 'The board could not be made. Nothing was saved. Try again.';

/** Names a board and says what it begins with. */
export async function showNewBoard(boards: PersonBoards, attempt: Attempt): Promise<void> {
  const { document, person, database, device, ways } = boards;
  const here = await attempt.step(listDeviceBoards(database, { person: person.pubkey, device }));
  const isFirst = here.length === 0;
  // Asked once for the life of this screen. Null when the host has no roomShare or gets nothing
  // from it; then the notice about the chat is left out and madeForChat stays untouched.
  const chat = boards.host.roomShare?.() ?? null;
  let isMaking = false;
  let problem = '';
  // Looked up at each use, and null when the form is not on the page, which callers have to allow
  // for.
  const field = () => document.getElementById('board-name') as HTMLInputElement | null;

  const screen = boards.show({
    title: 'New board',
    focus: '#board-name',
    view: () => (
      <section class="door">
        <div class="door-card">
          <h1 id="name-heading" tabIndex={-1}>
            {isFirst ? 'Name your first board' : 'Name your board'}
          </h1>
          <form class="door-form" onSubmit={submit}>
            <div class="field">
              <label for="board-name">Board name</label>
              <input
                id="board-name"
                name="board-name"
                autocomplete="off"
                dir="auto"
                aria-describedby="board-name-hint"
              />
              <p id="board-name-hint" class="hint">
                People you invite see this name.
              </p>
              <div class="board-choices">
                {NAMES.map((name) => (
                  <button key={name} class="pill" type="button" onClick={() => suggest(name)}>
                    {name}
                  </button>
                ))}
              </div>
            </div>
            <fieldset class="templates">
              <legend>Template</legend>
              {BOARD_TEMPLATES.map(({ id, name, note }, index) => (
                <label key={id} class="choice">
                  <input type="radio" name="board-template" value={id} defaultChecked={index === 0} />
                  <span>
                    {name}
                    <span class="hint">{note}</span>
                  </span>
                </label>
              ))}
            </fieldset>
            {chat && (
              <p dir="auto">
                This board will be shared with {chat.name}. Everyone in that chat can open it and edit together once
                sharing finishes.
              </p>
            )}
            <button class="primary" type="submit" aria-disabled={isMaking}>
              Create board
            </button>
            <p class="hint" role="status">
              {isMaking && 'Making the board…'}
            </p>
            <p class="door-problem" role="alert">
              {problem}
            </p>
            <a class="button door-instead" href="#/">
              Back to boards
            </a>
          </form>
        </div>
      </section>
    ),
  });
  // Worked out whenever it is asked. With Trip in the field there is a draft; once the making
  // starts there is none, and signingIn is true instead. A field with only spaces is no draft.
  screen.onClose(boards.hold(() => ({ drafts: Boolean(field()?.value.trim()) && !isMaking, signingIn: isMaking })));

  function suggest(name: string): void {
    const input = field();
    if (!input) return;
    // Replaces whatever was typed. The input keeps its own value, so no redraw is needed.
    input.value = name;
    input.focus();
  }

  function submit(event: SubmitEvent): void {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    const form = new FormData(event.currentTarget as HTMLFormElement);
    const text = (name: string) => String(form.get(name) ?? '').trim();
    // The button is only marked with aria-disabled and can still submit, so this check is what
    // stops a second board. A name of spaces trims to an empty string and becomes My board.
    if (!isMaking) void make(text('board-name') || NAMELESS, text('board-template'));
  }

  async function make(name: string, template: string): Promise<void> {
    isMaking = true;
    problem = '';
    screen.redraw();
    try {
      const boardId = await runAttempt(person, (making) => ways.make(making, { name, template }));
      // Noted before going to the board, and even when the person has left this screen meanwhile.
      if (chat && boardId) boards.madeForChat = boardId;
      if (boardId && screen.current()) boards.go(boardAddress(boardId, null));
    } catch (error) {
      console.warn('boards: one could not be made:', error);
      problem = NOT_MADE;
    }
    // Runs after success and failure alike, so that the form can be sent again if it is still
    // open.
    isMaking = false;
    screen.redraw();
  }
}
