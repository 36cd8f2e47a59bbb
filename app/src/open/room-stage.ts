import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { JoinedRoom, RoomContext, RoomPhase } from './room-context.ts';

/** The rooms that are open in this window: one on screen, and one that goes on beside it. */
export interface RoomStage {
  readonly shown: RoomContext | null;
  /** The room that goes on off the screen: its messages come in and go out. */
  readonly docked: RoomContext | null;
  /** The room on screen, as long as the person is not in it. */
  readonly atDoor: RoomContext | null;

  /** Puts a room on screen at once, or none. The one before closes in its own time. */
  show(room: RoomContext | null): void;
  /** Lets the room go on when another one takes its place on screen. Gives the end of that: a room that waits then closes. */
  hold(room: RoomContext): () => void;
  /** Brings back the room that this link opened, if it is still open and did not fail. Gives whether it was. */
  bringBack(link: string): boolean;
  /** Closes the room, on screen or docked. Gives whether it was open. */
  close(room: RoomContext): boolean;
  /** Closes the docked room, and the one on screen when it is in one of these phases. Gives whether there was any. */
  closeWhile(phases: readonly RoomPhase['at'][]): boolean;
  /** Ends all rooms, because the window is being left. What stands on screen stays there. */
  endAll(): void;
  /** Resolves when every room that was closed here has ended. */
  settled(): Promise<void>;

  /** The listener is told the room on screen, or null, whenever it is another. */
  onChange(listener: (shown: RoomContext | null) => void): () => void;
  /** The listener is told the link of the room on screen, or null, whenever it is another. */
  onLink(listener: (link: string | null) => void): () => void;
  /** The listener is told once of each room into which the person has come. */
  onEntered(listener: (room: RoomContext, joined: JoinedRoom) => void): () => void;
  /** Runs `show` at once when the room is on screen, and whenever it comes back. What that registers ends as the room leaves. */
  whileShown(room: RoomContext, show: (shown: Life) => void): void;
}

type Standing = Pick<RoomStage, 'shown' | 'docked'>;

export function createRoomStage(): RoomStage {
  const changed = createListeners<[RoomContext | null]>();
  const linked = createListeners<[string | null]>();
  const entered = createListeners<[RoomContext, JoinedRoom]>();
  const screens = new WeakMap<RoomContext, ((shown: Life) => void)[]>();
  const closing = new Set<Promise<void>>();
  const held = new Set<RoomContext>();
  let now: Standing = { shown: null, docked: null };
  let onScreen = createLife();

  function change(next: Standing): void {
    const before = now;
    const isOther = next.shown !== before.shown;
    // the screen is empty before the next room draws on it
    if (isOther) void onScreen.close();
    now = next;
    for (const room of [before.shown, before.docked]) if (room && !isOpen(room)) end(room);
    if (!isOther) return;
    onScreen = createLife();
    changed.tell(next.shown);
    if (now === next) linked.tell(next.shown?.link ?? null);
    // a listener may have put another room on screen
    if (next.shown && now === next) for (const show of screens.get(next.shown) ?? []) show(onScreen);
  }

  const isOpen = (room: RoomContext) => room === now.shown || room === now.docked;

  function end(room: RoomContext): void {
    const done = room.close().finally(() => closing.delete(done));
    closing.add(done);
  }

  function show(room: RoomContext | null): void {
    const isNew = room !== null && !isOpen(room);
    const { shown, docked } = now;
    const isKept = shown !== null && shown !== room && held.has(shown);
    const waiting = isKept ? shown : docked;
    change({ shown: room, docked: waiting === room ? null : waiting });
    if (!isNew) return;
    room.on('phase', () => room.phase.at === 'joined' && room.joined && entered.tell(room, room.joined));
    room.on('link', () => room === now.shown && linked.tell(room.link));
  }

  return {
    get shown() {
      return now.shown;
    },
    get docked() {
      return now.docked;
    },
    get atDoor() {
      return now.shown?.joined ? null : now.shown;
    },
    show,
    hold(room) {
      held.add(room);
      return () => {
        held.delete(room);
        if (now.docked === room) change({ ...now, docked: null });
      };
    },
    bringBack(link) {
      const room = [now.shown, now.docked].find((each) => each?.link === link);
      if (!room || room.phase.at === 'failed') return false;
      show(room);
      return true;
    },
    close(room) {
      const wasOpen = isOpen(room);
      const unless = (each: RoomContext | null) => (each === room ? null : each);
      change({ shown: unless(now.shown), docked: unless(now.docked) });
      return wasOpen;
    },
    closeWhile(phases) {
      const { shown, docked } = now;
      const closes = shown !== null && phases.includes(shown.phase.at);
      change({ shown: closes ? null : shown, docked: null });
      return closes || docked !== null;
    },
    endAll() {
      for (const room of [now.shown, now.docked]) if (room) end(room);
    },
    settled: async () => void (await Promise.all(closing)),
    onChange: changed.add,
    onLink: linked.add,
    onEntered: entered.add,
    whileShown(room, show) {
      screens.set(room, [...(screens.get(room) ?? []), show]);
      if (room === now.shown) show(onScreen);
    },
  };
}
