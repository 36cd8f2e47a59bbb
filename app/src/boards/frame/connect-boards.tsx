import { render, type VNode } from 'preact';
import { BOARDS_DATABASE } from '../../../../lib/board/frame.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../../lib/flow/life.ts';
import { type AccountNetwork, NEEDS_NOSTR } from '../../account/network/account-network.ts';
import type { Person } from '../../account/person.ts';
import { type SignedInPerson, whileSignedIn } from '../../account/while-signed-in.ts';
import { createBoardPerson } from './board-person.ts';

export type BoardsNeeds = {
  /** The place of the program where boards are. */
  readonly place: HTMLElement;
  readonly clock: Clock;
  readonly network: Pick<AccountNetwork, 'nostr' | 'listen'>;
};

const PAGE = `${import.meta.env.BASE_URL}plosket/embedded/index.html`;

const SIGN_IN = 'Boards belong to an account. Sign in to make one, or to open the link to one.';
/** By then, the rooms are there. */
const LATER_MS = 5_000;
const UNFINISHED = 'Finish what you are writing on your board';

/**
 * Shows the boards page to whoever is signed in, from their first look at it on. Whoever has boards on this device has it in any case: what
 * they wrote last may still have to go out.
 */
export function connectBoards(person: Person, { place, clock, network }: BoardsNeeds): void {
  const { ownerDocument: document } = place;
  let isWanted = place.checkVisibility();

  const here = whileSignedIn(person, (me) => {
    let frame: BoardsView | null = null;
    function close(): void {
      frame?.close();
      frame = null;
    }
    function draw(): void {
      if (!isWanted) return;
      if (network.nostr) frame ??= showBoards(place, me, clock);
      else show(place, <p class="empty">{NEEDS_NOSTR}</p>);
    }
    function begin(): void {
      close();
      draw();
    }
    me.onClose(close);
    me.onClose(network.listen(begin));
    draw();
    return { draw, hasPendingEdits: () => frame?.hasPendingEdits() === true };
  });

  function draw(): void {
    if (here.current) here.current.draw();
    else {
      show(
        place,
        <div class="empty">
          <p>{SIGN_IN}</p>
          <button class="primary" type="button" onClick={() => void person.signIn()}>
            Sign in
          </button>
        </div>,
      );
    }
  }
  function want(): void {
    isWanted = true;
    if (person.current()) draw();
  }
  const look = ({ detail }: DocumentEventMap['shell:destination']) => {
    if (detail.destination === 'boards') want();
  };
  document.addEventListener('shell:destination', look);
  person.onClose(() => document.removeEventListener('shell:destination', look));
  person.onClose(person.account.onChange(() => isWanted && draw()));
  if (isWanted) draw();
  person.onClose(clock.later(() => void hasBoards().then((isSo) => isSo && want()), LATER_MS));
  person.onClose(person.account.beforeEnd(() => (here.current?.hasPendingEdits() ? UNFINISHED : null)));
}

function show(place: HTMLElement, content: VNode): void {
  render([<h1 class="for-ears">Boards</h1>, content], place);
}

const hasBoards = async () => (await indexedDB.databases()).some(({ name }) => name === BOARDS_DATABASE);

type BoardsView = {
  hasPendingEdits(): boolean;
  close(): void;
};

function showBoards(place: HTMLElement, me: SignedInPerson, clock: Clock): BoardsView {
  let frame: HTMLIFrameElement | null = null;
  let life: Life | null = null;

  /** The page in the frame may have been loaded anew, and is another one then. */
  function start(): void {
    void life?.close();
    life = createLife();
    // what went wrong is on screen there
    frame?.contentWindow?.plosketEmbed?.start({ person: createBoardPerson(me, clock, life) }).catch(() => {});
  }

  show(
    place,
    <iframe
      ref={(element) => {
        frame = element ?? frame;
      }}
      src={PAGE}
      title="Boards"
      allow="clipboard-write"
      referrerpolicy="no-referrer"
      onLoad={start}
    />,
  );
  return {
    hasPendingEdits: () => frame?.contentWindow?.plosketEmbed?.hasPendingEdits() === true,
    close() {
      void life?.close();
      render(null, place);
    },
  };
}
