import type { SavedRoom } from '../app/src/records/saved-room.ts';
import type { RoomSummary } from '../app/src/rooms/list/room-summary.ts';
import { createRoomListScreen } from '../app/src/rooms/list/show-room-list.ts';
import { systemClock } from '../lib/flow/clock.ts';
import { createSecondHand } from '../lib/flow/second-hand.ts';
import '../web/styles/tokens.css';
import '../web/styles/components.css';
import '../web/styles/room-list.css';

/** One redraw is shorter than the engine's clock can tell. */
const AT_A_TIME = 200;

/** A list on the page. Gives what lets a message arrive in one of its rooms, and says how many milliseconds that took. */
function openList(count: number): () => number {
  const element = document.body.appendChild(document.createElement('div'));
  element.style.cssText = 'width: 320px; height: 600px; overflow-y: auto';
  const now = Math.floor(Date.now() / 1000);
  const rooms = Array.from({ length: count }, (_, index): SavedRoom => {
    const roomId = index.toString(16).padStart(64, '0');
    return { roomId, link: roomId, openedAt: now - index, readAt: 0, readIds: [], name: `Room ${index}` };
  });
  const summary = (text: string): RoomSummary => {
    const latest = { by: 'Ann', text, sentAt: now };
    return { name: null, logo: null, unread: 0, here: 'Ann is here', latest };
  };
  const summaries = new Map(rooms.map(({ roomId }) => [roomId, summary('See you')]));
  const { draw } = createRoomListScreen({
    element,
    seconds: createSecondHand(systemClock),
    isInUse: () => false,
    pins: () => new Set<string>(),
    timeOfDay: () => '08:31',
    summary: ({ roomId }) => summaries.get(roomId) ?? null,
    isMuted: () => false,
    selfDestructed: () => [],
    projects: () => [],
    actions: {
      open() {},
      pin() {},
      forget() {},
      forgetRequest() {},
      tidyUp() {},
      dismiss() {},
      notifications: () => ({ level: 'inherit', mute: null, choose() {}, muteFor() {} }),
    },
    sync: { status: null, lost: 0, retry() {} },
  });
  const [first] = rooms;
  let messages = 0;

  function redraw(): void {
    if (first) summaries.set(first.roomId, summary(`Message ${messages++}`));
    draw(rooms, null);
    element.getBoundingClientRect();
  }

  redraw();
  return () => {
    const begin = performance.now();
    for (let time = 0; time < AT_A_TIME; time++) redraw();
    return (performance.now() - begin) / AT_A_TIME;
  };
}

const lists = new Map<number, () => number>();

function redraw(count: number): number {
  const arrive = lists.get(count) ?? openList(count);
  lists.set(count, arrive);
  return arrive();
}

Object.assign(globalThis, { redraw });
