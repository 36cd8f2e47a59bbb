import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { type PersonStore, partsOf } from '../records/stores.ts';
import { keepChoice } from '../shell/keep-choice.ts';
import type { Status } from '../shell/status-line.ts';
import { isMute, nextMuteEnd, removeMute, setMute, sweepMutes } from './mutes.ts';
import {
  isLevel,
  type MuteState,
  muteState,
  type NotificationLevel,
  notificationScope,
  setNotificationScope,
} from './notification-levels.ts';

/** What the person wants to hear of one room, as menus show and change it. */
export type RoomNotifications = {
  readonly level: NotificationLevel;
  readonly mute: MuteState;
  choose(level: NotificationLevel): void;
  /** Mutes the room for so many seconds from now; null ends the mute. */
  muteFor(seconds: Seconds | null): void;
};

export type PersonNotifications = {
  in(roomId: string): RoomNotifications;
  /** The choice for all rooms of a project that have none of their own. */
  inProject(key: string): Pick<RoomNotifications, 'level' | 'choose'>;
  /** Whether a room is muted. It is quick, because lists ask again and again. */
  isMuted(roomId: string): boolean;
  /** Told when something was chosen for a room, and when a mute has ended. */
  onChange(listener: () => void): () => void;
};

export type PersonNotificationsNeeds = {
  readonly window: Pick<Window, 'addEventListener'>;
  readonly clock: Clock;
  readonly person: Pick<Life, 'onClose' | 'signal'> & { readonly pubkey: string | null; readonly records: PersonStore };
  showStatus(status: Status): void;
};

/** Timers rest while the computer sleeps, and mutes do not. */
const LONGEST_WAIT_SECONDS = 60;

export function createPersonNotifications(needs: PersonNotificationsNeeds): PersonNotifications {
  const { window, clock, person, showStatus } = needs;
  const { records } = person;
  const changed = createListeners('notifications');
  const muted = new Map<string, boolean>();
  let stopWaiting = () => {};

  function waitForNextEnd(): void {
    stopWaiting();
    const now = nowSeconds(clock);
    const end = nextMuteEnd(records, now);
    if (end === null) return;
    stopWaiting = clock.later(
      () => {
        if (nowSeconds(clock) >= end) sweep();
        waitForNextEnd();
      },
      Math.min(end - now, LONGEST_WAIT_SECONDS) * 1000,
    );
  }

  function sweep(): void {
    sweepMutes(records, nowSeconds(clock));
    tell();
  }

  function tell(): void {
    muted.clear();
    changed.tell();
  }

  function change(write: () => void): void {
    keepChoice(write, showStatus);
    waitForNextEnd();
    tell();
  }

  sweepMutes(records, nowSeconds(clock));
  waitForNextEnd();
  const hear = ({ key }: StorageEvent) => {
    const { name } = partsOf(key ?? '');
    if (!isMute(name) && !isLevel(name)) return;
    waitForNextEnd();
    tell();
  };
  window.addEventListener('storage', hear, { signal: person.signal });
  person.onClose(() => stopWaiting());

  function isMuted(roomId: string): boolean {
    const known = muted.get(roomId) ?? muteState(records, roomId, person.pubkey, nowSeconds(clock)) !== null;
    muted.set(roomId, known);
    return known;
  }

  return {
    isMuted,
    inProject: (id) => ({
      level: notificationScope(records, person.pubkey, { kind: 'project', id }),
      choose: (level) => change(() => setNotificationScope(records, person.pubkey, { kind: 'project', id }, level)),
    }),
    in: (roomId) => ({
      get level() {
        return notificationScope(records, person.pubkey, { kind: 'room', id: roomId });
      },
      get mute() {
        return muteState(records, roomId, person.pubkey, nowSeconds(clock));
      },
      choose: (level) =>
        change(() => setNotificationScope(records, person.pubkey, { kind: 'room', id: roomId }, level)),
      muteFor: (seconds) =>
        change(() =>
          seconds === null
            ? removeMute(records, roomId, person.pubkey)
            : setMute(records, roomId, person.pubkey, nowSeconds(clock) + seconds),
        ),
    }),
    onChange: changed.add,
  };
}
