import { isHexKey, isRecord } from '../../../lib/check.ts';
import { type Clock, pause } from '../../../lib/flow/clock.ts';

/** What the windows of the program say to each other about a room that one of them is about to tidy up. */
type RoomTabsMessage = {
  readonly t: 'probe' | 'here' | 'leave' | 'left';
  readonly room: string;
  /** Of the question. */
  readonly nonce: string;
  /** Who answers. */
  readonly tab?: string;
};

export interface RoomTabs {
  /** Has every other window leave the room. False when one has it open and does not leave in time. */
  leaveOthers(room: string): Promise<boolean>;
  close(): void;
}

export type RoomTabsNeeds = {
  /** `quendle.room-tabs`: nobody hears what they say themselves. */
  readonly channel: Pick<BroadcastChannel, 'postMessage' | 'addEventListener' | 'close'>;
  readonly clock: Clock;
  /** Whether it is open in this window, on screen or not. */
  isOpen(room: string): boolean;
  leave(room: string): Promise<void>;
};

const PROBE_MS = 600;
const LEAVE_MS = 8000;
const LONGEST_WORD = 64;

export function createRoomTabs({ channel, clock, isOpen, leave }: RoomTabsNeeds): RoomTabs {
  const own = crypto.randomUUID();
  const heard = new Set<(message: RoomTabsMessage) => void>();
  const say = (message: RoomTabsMessage) => channel.postMessage(message);

  async function answer({ t, room, nonce }: RoomTabsMessage): Promise<void> {
    if (!isOpen(room)) return;
    if (t === 'probe') say({ t: 'here', room, nonce, tab: own });
    if (t !== 'leave') return;
    await leave(room).catch((error) => console.warn('A room was not left for another window:', error));
    // it may have failed: whoever asked must hear that the room is still open
    if (!isOpen(room)) say({ t: 'left', room, nonce, tab: own });
  }

  channel.addEventListener('message', ({ data }) => {
    const message = readMessage(data);
    if (!message) return;
    for (const hear of heard) hear(message);
    void answer(message);
  });

  /** The windows that answer in time, or as soon as all of those that are `expected` have. */
  async function ask(t: 'probe' | 'leave', room: string, waitMs: number, expected?: ReadonlySet<string>) {
    const nonce = crypto.randomUUID();
    const tabs = new Set<string>();
    const wanted = t === 'probe' ? 'here' : 'left';
    await new Promise<void>((resolve) => {
      const hear = (message: RoomTabsMessage) => {
        if (message.t !== wanted || message.room !== room || message.nonce !== nonce || !message.tab) return;
        tabs.add(message.tab);
        if (expected && areIn(tabs, expected)) end();
      };
      const end = () => {
        heard.delete(hear);
        resolve();
      };
      heard.add(hear);
      void pause(clock, waitMs).then(end);
      say({ t, room, nonce });
    });
    return tabs;
  }

  return {
    async leaveOthers(room) {
      const open = await ask('probe', room, PROBE_MS);
      return open.size === 0 || areIn(await ask('leave', room, LEAVE_MS, open), open);
    },
    close: () => channel.close(),
  };
}

const areIn = (all: ReadonlySet<string>, some: ReadonlySet<string>) => [...some].every((each) => all.has(each));

const isShort = (value: unknown): value is string => typeof value === 'string' && value.length <= LONGEST_WORD;

function readMessage(value: unknown): RoomTabsMessage | null {
  if (!isRecord(value) || !isHexKey(value.room) || !isShort(value.nonce)) return null;
  const { t, room, nonce, tab } = value;
  if (t === 'probe' || t === 'leave') return { t, room, nonce };
  return (t === 'here' || t === 'left') && isShort(tab) ? { t, room, nonce, tab } : null;
}
