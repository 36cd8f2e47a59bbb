import { type Clock, every } from '../../../../lib/flow/clock.ts';

export type OtherWindowsNeeds = {
  readonly clock: Clock;
  readonly roomId: string;
  /** Leads to the other windows of the program. */
  readonly channel: Pick<BroadcastChannel, 'postMessage' | 'addEventListener' | 'close'>;
  /** Aborts when this window leaves the room. */
  readonly signal: AbortSignal;
  /** Takes over what others have not sent. `hasOneLeft` says that a window has just left the room. */
  takeOver(hasOneLeft: boolean): void;
};

/** A window that leaves still sends what the person could have undone. */
const LEAVING_MS = 2000;
/** A window that crashed has told no other one that it leaves. */
const LOOK_MS = 60_000;

/** Sees to it that no unsent message of a room stays behind when one of several windows leaves it. */
export function followOtherWindows({ clock, roomId, channel, signal, takeOver }: OtherWindowsNeeds): void {
  const look = (hasOneLeft: boolean) => signal.aborted || takeOver(hasOneLeft);
  const stopLooking = every(clock, LOOK_MS, () => look(false));
  const hear = ({ data }: MessageEvent) => data === roomId && clock.later(() => look(true), LEAVING_MS);
  channel.addEventListener('message', hear, { signal });
  signal.addEventListener(
    'abort',
    () => {
      stopLooking();
      channel.postMessage(roomId);
      channel.close();
    },
    { once: true },
  );
}
