import { afterEach, expect, test, vi } from 'vitest';
import type { AgentRoom } from '../../../../lib/board/agents/agent-room.ts';
import type { BoardsStart } from '../../../../lib/board/frame.ts';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { Person } from '../../account/person.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import type { BoardChats } from '../board-chats.ts';
import { connectBoards } from './connect-boards.tsx';
import { shownBoards } from './shown-boards.ts';

const ANN = 'a'.repeat(64);

afterEach(() => document.body.replaceChildren());

function openPage(chats: Partial<BoardChats> = {}) {
  const place = document.body.appendChild(document.createElement('section'));
  place.style.display = 'none';
  const account = createListeners();
  const choice = createListeners();
  const network = { nostr: true, listen: choice.add };
  let firstToDo = () => null as string | null;
  let search = vi.fn();
  let opened = vi.fn();
  let started: BoardsStart | undefined;
  let pubkey: string | null = null;
  const showTasks = vi.fn();
  const person = {
    ...createLife(),
    records: personInMemory(),
    get pubkey() {
      return pubkey;
    },
    account: {
      onChange: account.add,
      beforeEnd(ask: typeof firstToDo) {
        firstToDo = ask;
      },
    },
  } as unknown as Person;
  const boards = connectBoards(person, {
    place,
    clock: createFakeClock(),
    network,
    chats: { current: () => null, ...chats } as BoardChats,
    say: vi.fn(),
    openAccount: vi.fn(),
    showOwnBoards: vi.fn(),
    showTasks,
  });
  return {
    place,
    boards,
    showTasks,
    firstToDo: () => firstToDo(),
    started: () => started,
    firstInvitation: () => started?.invitation,
    opened: () => opened.mock.calls.flat(),
    searched: () => search.mock.calls.length,
    look() {
      place.style.display = 'block';
      document.dispatchEvent(new CustomEvent('shell:destination', { detail: { destination: 'boards' } as const }));
    },
    signIn(as: string | null) {
      pubkey = as;
      account.tell();
    },
    mayUse(nostr: boolean) {
      network.nostr = nostr;
      choice.tell();
    },
    /** The page in the frame has loaded. Gives whom it was handed. */
    loads({ hasWords = false, failure = null as Error | null } = {}) {
      const frame = place.querySelector('iframe') as HTMLIFrameElement;
      const start = vi.fn(async (_options?: BoardsStart) => {
        if (failure) throw failure;
      });
      const embed = {
        start,
        prepareMove: vi.fn(),
        hasPendingEdits: () => hasWords,
        search: vi.fn(),
        showShortcuts: vi.fn(),
        openInvitation: vi.fn(async () => {}),
      };
      Object.assign(frame.contentWindow as Window, { plosketEmbed: embed });
      frame.dispatchEvent(new Event('load'));
      search = embed.search;
      opened = embed.openInvitation;
      started = start.mock.lastCall?.[0];
      return started?.person;
    },
  };
}

test('the boards page gets the signed-in person, for as long as they are signed in and may use public relays', () => {
  const { place, look, signIn, mayUse, loads, firstToDo } = openPage();
  expect(place.childElementCount).toBe(0);
  look();
  expect(place.textContent).toContain('Boards belong to an account.');
  signIn(ANN);
  const person = loads({ hasWords: true });
  expect([person?.pubkey, person?.current()]).toEqual([ANN, true]);
  expect(firstToDo()).toBe('Finish what you are writing on your board');

  mayUse(false);
  expect(person?.signal.aborted).toBe(true);
  look();
  // the words stand there until the page is loaded anew
  expect(place.querySelector('iframe')).not.toBeNull();
  loads();
  expect(place.textContent).toContain('This feature uses public Nostr relays');
  expect(firstToDo()).toBeNull();
  mayUse(true);
  const next = loads();
  // the page was loaded anew by itself
  expect([loads()?.current(), next?.current()]).toEqual([true, false]);
  signIn(null);
  expect(place.querySelector('iframe')).toBeNull();
});

test('boards that could not open, as on a full disk, open when the person looks at them again', async () => {
  const { place, look, signIn, loads } = openPage();
  look();
  signIn(ANN);
  loads({ failure: new Error('The disk is full.') });
  const failed = place.querySelector('iframe');
  const lookAgain = () => {
    look();
    return place.querySelector('iframe');
  };
  await expect.poll(lookAgain).not.toBe(failed);
  expect(loads()?.pubkey).toBe(ANN);
  const opened = place.querySelector('iframe');
  look();
  expect(place.querySelector('iframe')).toBe(opened);
});

test('keys that the menu has taken reach the boards page only while it is on screen', () => {
  const { place, look, signIn, loads, searched } = openPage();
  look();
  signIn(ANN);
  loads();
  place.style.display = 'none';
  expect(shownBoards(place)).toBeNull();
  place.style.display = 'block';
  shownBoards(place)?.search();
  expect(searched()).toBe(1);
});

test('a link waits until the person is signed in and the boards page has loaded, and never stands in its address', () => {
  const { boards, place, signIn, loads, firstInvitation, opened } = openPage();
  boards.open('https://boards.example/#one');
  expect(place.textContent).toContain('Sign in');
  signIn(ANN);
  loads();
  expect(firstInvitation()).toBe('https://boards.example/#one');
  expect(place.querySelector('iframe')?.src).not.toContain('#');
  boards.open('https://boards.example/#two');
  expect(opened()).toEqual(['https://boards.example/#two']);
  // the page was loaded anew by itself
  loads();
  expect(firstInvitation()).toBeUndefined();
});

test('a board is shared with a chat from here only where that is offered, and only while it is on screen', async () => {
  const off = openPage();
  off.look();
  off.signIn(ANN);
  off.loads();
  expect(off.started()?.roomShare).toBeUndefined();
  document.body.replaceChildren();

  const shareBoard = vi.fn(async () => {});
  const chat = { id: 'b'.repeat(64), name: 'Tea' };
  const { look, signIn, loads, started, place } = openPage({
    offersRoomSharing: true,
    current: () => chat,
    shareBoard,
  });
  look();
  signIn(ANN);
  loads();
  const board = { boardId: '1', name: 'Biscuits' };
  const share = vi.fn();
  started()?.onBoard?.(board);
  expect(place.querySelector('#boardsShareRoom')).toBeNull();
  started()?.onRoomShareReady?.(share);
  place.querySelector<HTMLElement>('#boardsShareRoom')?.click();
  expect(share).toHaveBeenCalledOnce();

  const toTea = started()?.roomShare?.();
  await toTea?.publish(board, 'https://boards.example/#one');
  expect(shareBoard).toHaveBeenCalledWith(chat, { ...board, invitation: 'https://boards.example/#one' });
  started()?.onBoard?.(null);
  await expect(toTea?.publish(board, 'https://boards.example/#one')).rejects.toThrow('board changed');
});

test('the bar above the boards leads to the tasks, and is out of reach behind a dialog of the page below', async () => {
  const { place, look, signIn, loads, showTasks } = openPage();
  look();
  place.querySelector<HTMLElement>('#boardsTasks')?.click();
  expect(showTasks).toHaveBeenCalledOnce();
  signIn(ANN);
  loads();
  const isBehind = () => place.querySelector<HTMLElement>('.board-bar')?.inert;
  const { contentDocument: below } = place.querySelector('iframe') as HTMLIFrameElement;
  const dialog = below?.body.appendChild(below.createElement('dialog'));
  dialog?.show();
  expect(isBehind()).toBe(false);
  dialog?.close();
  dialog?.showModal();
  await expect.poll(isBehind).toBe(true);
  dialog?.remove();
  await expect.poll(isBehind).toBe(false);
});

test('a card is discussed in the chat of its board, which the person chooses where there is none or no longer', async () => {
  const [tea, cake] = [
    { id: 'b'.repeat(64), name: 'Tea' },
    { id: 'c'.repeat(64), name: 'Cake' },
  ];
  let rooms = [tea, cake];
  const discuss = vi.fn(async () => {});
  const { look, signIn, loads, started } = openPage({ discuss, projects: () => [], rooms: () => rooms });
  look();
  signIn(ANN);
  loads();
  const card = { id: 'biscuits', title: 'Biscuits' } as CardSnapshot;
  const asks = () => started()?.discuss?.('1', card);
  const sheet = () => document.querySelector('#boardLabels');
  const answers = (id: string) => {
    const field = sheet()?.querySelector<HTMLSelectElement>('#boardsRoom') as HTMLSelectElement;
    field.value = id;
    field.dispatchEvent(new Event('change', { bubbles: true }));
    sheet()?.querySelector('form')?.requestSubmit();
  };
  started()?.onBoard?.({ boardId: '1', name: 'Party' });
  asks();
  answers('');
  expect([sheet() !== null, discuss.mock.calls.length]).toEqual([true, 0]);
  answers(tea.id);
  expect(sheet()).toBeNull();
  expect(discuss).toHaveBeenLastCalledWith(tea.id, '1', card);

  asks();
  expect([sheet(), discuss.mock.calls.length]).toEqual([null, 2]);
  rooms = [cake];
  asks();
  answers(cake.id);
  expect(discuss).toHaveBeenLastCalledWith(cake.id, '1', card);
});

test('an agent gets a card in the chat of its board, which the person chooses where there is none', async () => {
  const tea = { id: 'b'.repeat(64), name: 'Tea' };
  const agentRoom = vi.fn(async () => ({}) as AgentRoom);
  const { look, signIn, loads, started } = openPage({ agentRoom, projects: () => [], rooms: () => [tea] });
  look();
  signIn(ANN);
  loads();
  started()?.onBoard?.({ boardId: '1', name: 'Party' });
  const refused = expect(started()?.agentRoom?.()).rejects.toThrow('Choose this board’s chat');
  document.querySelector<HTMLElement>('#boardLabels [aria-label="Close"]')?.click();
  await refused;

  const room = started()?.agentRoom?.();
  document.querySelector<HTMLFormElement>('#boardLabels form')?.requestSubmit();
  await room;
  expect(agentRoom).toHaveBeenCalledWith(tea.id);
});
