import { render } from 'preact';
import { needsPerson } from '../../../../lib/assignments/attention.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { BlockList } from '../../../../lib/session/session-options.ts';
import { keptChoice } from '../../../../lib/ui/kept-choice.ts';
import type { Person } from '../../account/person.ts';
import type { SentMessage } from '../../conversation/log/find-message.ts';
import type { Page } from '../../open/page.ts';
import type { ProjectInList } from '../../rooms/list/project-filter.ts';
import type { RoomList } from '../../rooms/list/room-list.ts';
import type { RoomTasks } from '../room-tasks.tsx';
import type { PlaceInRoom, WorkInRoom } from './work-in-rooms.ts';

export type ConnectedWork = {
  /** The person is in that room, until `signal` aborts. */
  entered(roomId: string, room: EnteredRoom, signal: AbortSignal): void;
  /** Draws the panel anew, because rooms or projects have changed. */
  changed(): void;
  /** Shows the person's own boards in the place of the tasks. The rail leads to them from then on, also after a start. */
  showOwnBoards(): void;
  /** Shows all tasks in the place of the person's own boards. The rail leads to them from then on. */
  showTasks(): void;
};

type EnteredRoom = {
  readonly tasks: RoomTasks;
  /** Scrolls the room's conversation to the message. */
  showMessage(message: SentMessage): void;
};

export type WorkNeeds = {
  /** The window's frame. It carries `data-own-boards` while the person's boards stand in the place of their tasks. */
  readonly shell: HTMLElement;
  readonly place: HTMLElement;
  readonly placeOfOwnBoards: HTMLElement;
  readonly list: Pick<RoomList, 'rooms' | 'look'>;
  readonly blocked: BlockList;
  readonly projects: { readonly inList: readonly ProjectInList[]; onChange(listener: () => void): () => void };
  showDestination(destination: 'boards' | 'chats'): void;
  openSaved(roomId: string): void;
};

/** Changes that come together are drawn once. */
const DRAWN_AFTER_MS = 50;

/** Shows the tasks and mentions of all rooms while the panel is on screen. */
export function connectWork(person: Person, page: Page, needs: WorkNeeds): ConnectedWork {
  const { shell, place, placeOfOwnBoards, list, blocked, projects, showDestination } = needs;
  const { clock, stage, largeRecords } = page;
  const { account } = person;
  const lastPage = keptChoice(person.records, 'quendle.boards-page.v1', ['tasks', 'own']);
  const rooms = new Map<string, EnteredRoom>();
  let look: (() => readonly WorkInRoom[]) | null = null;
  let panel: typeof import('./work-panel.tsx') | null = null;
  /** Null until the person chooses a tab. Until then, a person who has nothing to decide sees all tasks. */
  let isAll: boolean | null = null;
  let project = '*';
  let wanted: { readonly roomId: string; readonly place: PlaceInRoom } | null = null;
  let stopWaiting: (() => void) | null = null;

  async function load(): Promise<void> {
    const [shown, { createWorkInRooms }, { openAssignmentLog }] = await Promise.all([
      import('./work-panel.tsx'),
      import('./work-in-rooms.ts'),
      import('../../../../lib/assignments/assignment-log.ts'),
    ]);
    panel = shown;
    look ??= createWorkInRooms({
      list,
      blocked,
      records: largeRecords,
      open: openAssignmentLog,
      me: () => account.remembered?.pubkey ?? '',
      tasksIn: (roomId) => rooms.get(roomId)?.tasks,
      now: () => nowSeconds(clock),
      onChange: drawSoon,
    });
    draw();
  }

  function drawSoon(): void {
    if (!person.current() || !place.checkVisibility()) return;
    stopWaiting ??= clock.later(draw, DRAWN_AFTER_MS);
  }

  function draw(): void {
    stopWaiting?.();
    stopWaiting = null;
    if (!panel || !look || !person.current() || !place.checkVisibility()) return;
    const { WorkPanel } = panel;
    const found = account.remembered ? look() : null;
    const isQuietNow = found?.every(({ isLoading, mentions, assignments, me }) => {
      return !isLoading && mentions.length === 0 && !assignments.some((each) => needsPerson(each, me));
    });
    render(
      <WorkPanel
        rooms={found}
        isAll={isAll ?? isQuietNow === true}
        projects={projects.inList}
        project={project}
        hasOpenRoom={stage.shown?.joined !== undefined && stage.shown?.joined !== null}
        showAll={(chosen) => {
          isAll = chosen;
          draw();
        }}
        chooseProject={(key) => {
          project = key;
          draw();
        }}
        openRoom={openRoom}
        openTasks={() => {
          showDestination('chats');
          rooms.get(stage.shown?.access?.roomId ?? '')?.tasks.show();
        }}
        openOwnBoards={showOwnBoards}
        signIn={() => void person.signIn()}
      />,
      place,
    );
  }

  function openRoom(roomId: string, place?: PlaceInRoom): void {
    wanted = place ? { roomId, place } : null;
    showDestination('chats');
    needs.openSaved(roomId);
    showWanted();
  }

  function showWanted(): void {
    const room = wanted && rooms.get(wanted.roomId);
    if (!wanted || !room) return;
    const { place } = wanted;
    wanted = null;
    if ('message' in place) room.showMessage(place.message);
    else room.tasks.show(place.taskId);
  }

  function turnTo(next: 'tasks' | 'own'): void {
    // what could not be done on the page before is not said over this one
    if (shell.hasAttribute('data-own-boards') !== (next === 'own')) page.showStatus({ kind: 'done', text: '' });
    shell.toggleAttribute('data-own-boards', next === 'own');
    lastPage.keep(next);
    showDestination('boards');
    // the button that led here is out of sight, and Tab would begin at the rail
    (next === 'own' ? placeOfOwnBoards : place).focus({ preventScroll: true });
  }
  const showOwnBoards = () => turnTo('own');

  let wasHere = false;
  const onPlace = ({ detail }: DocumentEventMap['shell:destination']) => {
    const isHere = detail.destination === 'boards' && !shell.hasAttribute('data-own-boards');
    if (isHere && !wasHere) isAll = null;
    wasHere = isHere;
    if (isHere) void load();
  };
  place.ownerDocument.addEventListener('shell:destination', onPlace, { signal: person.signal });
  shell.toggleAttribute('data-own-boards', lastPage.read() === 'own');
  // another persona may begin while boards or tasks are on screen
  if (shell.dataset.destination === 'boards') showDestination('boards');
  person.onClose(account.onChange(drawSoon));
  person.onClose(projects.onChange(drawSoon));
  person.onClose(() => {
    stopWaiting?.();
    render(null, place);
  });

  return {
    entered(roomId, room, signal) {
      rooms.set(roomId, room);
      signal.addEventListener('abort', () => rooms.get(roomId) === room && rooms.delete(roomId));
      showWanted();
    },
    changed: drawSoon,
    showOwnBoards,
    showTasks() {
      turnTo('tasks');
      isAll = true;
    },
  };
}
