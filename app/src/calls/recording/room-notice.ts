/*
 * Keeps what this device knows about the recording of a room's call, and lets a recording be
 * announced. Two signed operations describe it, one with what is captured and by whom, one with
 * whether it is on, and they belong together by id and version. What the room says comes in
 * through the readers, which check the signature; what is signed here goes straight into the same
 * state. An operation with a lower version than the one held is ignored, in whatever order they
 * arrive.
 */
import type { Capture, ControlOperation, OperationOf } from '../../../../lib/chat/control-message.ts';
import { recordingState } from '../../../../lib/chat/meeting.ts';
import { isSignedBy } from '../../../../lib/chat/signed-statements.ts';
import { randomBytes, toHex } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { AnnouncedRecording } from '../../../../lib/session/live-recordings.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { Said } from '../meeting/room-meeting.ts';

/** What a member is told when the keeper of the room records its call. */
export type RoomNotice = {
  readonly isOn: boolean;
  /** Null while nobody has said what is recorded, and by whom. */
  readonly made: Pick<OperationOf<'recording-capture'>, 'recorder' | 'device' | 'capture'> | null;
  /**
   * When this recording, or the quiet after it, began. Hearing of the same recording again does
   * not move it.
   */
  readonly since: Seconds;
  readonly heardAt: Seconds;
};

export type FollowedRoomNotice = {
  readonly current: RoomNotice | null;
  readonly readers: {
    recording(operation: OperationOf<'recording'>, said: Said): void;
    'recording-capture'(operation: OperationOf<'recording-capture'>): void;
  };
  /** Only for whoever keeps the room. */
  announce(capture: Capture): Promise<AnnouncedRecording>;
  /** Takes back what nobody has confirmed for long: the device that recorded is gone. */
  endForgotten(): void;
};

export type RoomNoticeNeeds = {
  /** Whose word counts for the whole room. */
  readonly authority: string | null;
  sayToRoom(operation: ControlOperation): Promise<void>;
  /** Says something between the room's messages. */
  note(text: string, at: Seconds): void;
  onChange(): void;
};

/** What was said before is history for whoever hears it now. */
const NEWS_SECONDS = 60;

const BEGUN = 'This call is being recorded. Everybody on the call is told, and sees a notice until it stops.';
const ENDED = 'The recording has stopped.';

export function followRoomNotice({ session, page }: OpenRoom, needs: RoomNoticeNeeds): FollowedRoomNotice {
  const { authority, sayToRoom, note, onChange } = needs;
  const { clock } = page;
  let said: OperationOf<'recording'> | null = null;
  let details: OperationOf<'recording-capture'> | null = null;
  let [since, heardAt] = [0, 0];
  /** Which this device makes. */
  let ownId: string | null = null;

  // Without an authority no operation from the room is accepted. What this device signs itself
  // goes to `take` without this check.
  const isTrue = (operation: OperationOf<'recording' | 'recording-capture'>) =>
    authority !== null && isSignedBy(authority, operation, session.roomId);
  // Stays above the last known version even where this clock is behind: with 1000 known and the
  // clock at 900, the next is 1001.
  const nextVersion = () => Math.max(clock.nowMs(), (said?.version ?? 0) + 1);

  function take(next: OperationOf<'recording'>, at: Seconds): void {
    // An equal version passes, because saying a recording again repeats its version and has to
    // refresh `heardAt`.
    if (said && next.version < said.version) return;
    const wasOn = said?.on === true;
    const goesOn = wasOn && next.on && said?.id === next.id;
    since = goesOn ? since : at;
    heardAt = goesOn ? Math.max(heardAt, at) : at;
    said = next;
    if (next.on !== wasOn && at >= nowSeconds(clock) - NEWS_SECONDS) note(next.on ? BEGUN : ENDED, at);
    onChange();
  }

  async function end(id: string): Promise<void> {
    if (ownId === id) ownId = null;
    const over = session.sign({ op: 'recording', on: false, id, version: nextVersion() });
    // Taken here before the room is told, so this device knows of the end even if sending fails.
    take(over, nowSeconds(clock));
    await sayToRoom(over).catch((error) => console.warn('The room was not told that a recording is over:', error));
  }

  return {
    get current() {
      // Details with another id or version are not shown. An end has a higher version than its
      // beginning, so after it `made` is null.
      const isSame = details?.id === said?.id && details?.version === said?.version;
      return said && { isOn: said.on, made: isSame ? details : null, since, heardAt };
    },
    readers: {
      recording(operation, { sentAt }) {
        if (isTrue(operation)) take(operation, sentAt);
      },
      'recording-capture'(operation) {
        if (operation.version <= (details?.version ?? -1) || !isTrue(operation)) return;
        details = operation;
        onChange();
      },
    },
    async announce(capture) {
      const id = toHex(randomBytes(16));
      const version = nextVersion();
      const made = { capture, recorder: session.participant, device: session.device };
      const captured = session.sign({ op: 'recording-capture', id, version, ...made });
      const begun = session.sign({ op: 'recording', on: true, id, version });
      async function say(): Promise<void> {
        // The capture goes first, so whoever then hears that a recording is on can already tell
        // what is recorded.
        await sayToRoom(captured);
        await sayToRoom(begun);
        take(begun, nowSeconds(clock));
      }
      details = captured;
      ownId = id;
      try {
        await say();
      } catch (error) {
        // One of the two operations may have reached the room before the failure, so the end is
        // said too. The caller still gets the error.
        void end(id);
        throw error;
      }
      return {
        stands: () => said?.on === true && said.id === id,
        // it stands in the room's history already
        confirm: () => say().catch((error) => console.info('That a recording goes on was not said again:', error)),
        end: () => void end(id),
      };
    },
    endForgotten() {
      // While this device records, `ownId` keeps its recording from being ended as forgotten.
      if (!said || ownId || !session.keepsRoom) return;
      if (recordingState(said.on, heardAt, nowSeconds(clock)) === 'unconfirmed') void end(said.id);
    },
  };
}
