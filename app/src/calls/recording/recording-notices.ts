import type { Capture } from '../../../../lib/chat/control-message.ts';
import { type RecordingState, recordingState } from '../../../../lib/chat/meeting.ts';
import { every, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { AnnouncedRecording, LiveRecording } from '../../../../lib/session/live-recordings.ts';
import { callsAmong, type Participant } from '../../../../lib/session/people-view.ts';
import { labelsInRoom } from '../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { CAPTURED } from './recording-words.ts';
import { type FollowedRoomNotice, followRoomNotice, type RoomNoticeNeeds } from './room-notice.ts';

/** What others record of the room's call. */
export type RecordingNotice = {
  /** Whether the recording goes on, as far as is known: the member who records may also be gone. */
  readonly state: Exclude<RecordingState, 'off'>;
  readonly since: Seconds;
  readonly heardAt: Seconds;
  /** Who records what, in sentences. */
  readonly who: string;
};

export type RecordingNotices = {
  /** Null while no other member records. */
  readonly current: RecordingNotice | null;
  /** Whether the call is recorded, by others or here. */
  isRecordedOn(callId: string): boolean;
  /** Tells all members that this device is about to record. Rejects with the sentence to show when that is not possible. */
  announce(capture: Capture): Promise<AnnouncedRecording>;
  /** Why it is not, or null. */
  readonly refusal: string | null;
  readonly readers: FollowedRoomNotice['readers'];
  onChange(listener: () => void): () => void;
};

type Heard = Pick<LiveRecording, 'isOn' | 'capture' | 'since' | 'heardAt'> & {
  readonly call: string | undefined;
  readonly recorder: string | null;
  readonly name?: string | undefined;
};

/** A notice that is not confirmed becomes doubtful by itself. */
const LOOK_MS = 30_000;

const JOIN_FIRST = 'Join the call to record it.';
const NOT_SHOWN = 'Everyone on this call needs a current Quendle version to see participant recording warnings.';

/**
 * Each device says for itself that it records. While one of an older version is on the call, which would not show that, only the
 * room's keeper can record: what they say to the whole room, all versions show.
 */
export function followRecordingNotices(
  room: OpenRoom,
  { authority, sayToRoom, note }: Omit<RoomNoticeNeeds, 'onChange'>,
): RecordingNotices {
  const { session, page } = room;
  const { clock } = page;
  const { recordings, calls } = session;
  // there the room would hear of it only minutes later
  const isQuiet = room.access?.policy?.quiet === true;
  const changes = createListeners('recording notices');
  let isOwnOn = false;
  const roomNotice = followRoomNotice(room, { authority, sayToRoom, note, onChange: changes.tell });

  /** The recordings that are not known to be over. */
  function going(): readonly (Heard & Pick<RecordingNotice, 'state'>)[] {
    const callIds = new Set(session.participants().map(({ call }) => call?.id));
    const live = recordings.heard().filter(({ call }) => callIds.has(call));
    const now = nowSeconds(clock);
    return [...live, ...heardForRoom()].flatMap((each) => {
      const state = recordingState(each.isOn, each.heardAt, now);
      return state === 'off' ? [] : { ...each, state };
    });
  }

  function heardForRoom(): readonly Heard[] {
    const said = roomNotice.current;
    if (!said || said.made?.device === session.device) return [];
    const { isOn, made, since, heardAt } = said;
    const all = callsAmong(session.participants());
    const isOnIt = ({ call }: Participant) => call?.devices.some(({ device }) => device === made?.device) === true;
    const call = (all.find(({ participants }) => participants.some(isOnIt)) ?? all[0])?.id;
    return [{ call, isOn, since, heardAt, recorder: made?.recorder ?? null, capture: made?.capture ?? null }];
  }

  function current(): RecordingNotice | null {
    const all = going();
    const first = all.find(({ state }) => state === 'on') ?? all[0];
    if (!first) return null;
    const label = labelsInRoom(session);
    const sentences = all.map(({ recorder, name, capture }) =>
      recorder && capture
        ? `${label(recorder, name)} is capturing ${CAPTURED[capture]}.`
        : 'Audio and video you share may be included.',
    );
    const { state, since, heardAt } = first;
    return { state, since, heardAt, who: sentences.join(' ') };
  }

  const isShownByAll = () => recordings.areShownOn(calls.current?.id ?? '');
  function refusal(): string | null {
    if (!calls.current) return JOIN_FIRST;
    return isShownByAll() || (session.keepsRoom && !isQuiet) ? null : NOT_SHOWN;
  }

  room.onClose(recordings.onChange(changes.tell));
  room.onClose(
    every(clock, LOOK_MS, () => {
      roomNotice.endForgotten();
      changes.tell();
    }),
  );
  return {
    get current() {
      return current();
    },
    isRecordedOn: (callId) => (isOwnOn && calls.current?.id === callId) || going().some(({ call }) => call === callId),
    get refusal() {
      return refusal();
    },
    async announce(capture) {
      const problem = refusal();
      if (problem) throw new Error(problem);
      const announced = await (isShownByAll() ? recordings : roomNotice).announce(capture);
      isOwnOn = true;
      return {
        ...announced,
        end() {
          isOwnOn = false;
          announced.end();
        },
      };
    },
    readers: roomNotice.readers,
    onChange: changes.add,
  };
}
