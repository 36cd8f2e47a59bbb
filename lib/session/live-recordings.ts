import type { Capture } from '../chat/control-message.ts';
import { randomBytes, toHex } from '../crypto/bytes.ts';
import { nowSeconds, type Seconds } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import { inTime } from '../flow/until-aborted.ts';
import { RecentMap } from '../recent-map.ts';
import type { RosterEntry } from '../room/wire/roster-entry.ts';
import { readRecordingNotice, signRecordingNotice } from './recording-notice.ts';
import type { RoomPeople } from './room-people.ts';
import type { SessionContext } from './session-context.ts';

/** A recording that another device makes of a call, or has made. */
export type LiveRecording = {
  readonly call: string;
  readonly recorder: string;
  /** The name that the person had, because they may have left. */
  readonly name: string | undefined;
  readonly isOn: boolean;
  /** Null once the recording is over. */
  readonly capture: Capture | null;
  readonly since: Seconds;
  readonly heardAt: Seconds;
};

/** A recording that was announced to the room. */
export type AnnouncedRecording = {
  /** False once a member of the call would not know of the recording: then it has to end. */
  stands(): boolean;
  /** Announces the recording again. Rejects when a member of the call may not know of it. */
  confirm(): Promise<void>;
  /** Announces the end of the recording. */
  end(): void;
};

/** Each device announces recordings that it makes of its call. */
export type LiveRecordings = {
  heard(): readonly LiveRecording[];
  onChange(listener: () => void): () => void;
  /** Whether every device on the call shows recordings to its person. */
  areShownOn(callId: string): boolean;
  /** Resolves when the room knows of the recording. Rejects with the sentence to show. */
  announce(capture: Capture): Promise<AnnouncedRecording>;
  take(entry: RosterEntry): void;
};

export type LiveRecordingsNeeds = {
  readonly deviceSk: Uint8Array;
  readonly authority?: string | undefined;
  readonly people: Pick<RoomPeople, 'own' | 'here' | 'update' | 'announce'>;
};

/**
 * An announcement can get lost, and a member would be recorded without knowing it. After this time the regular presence event
 * repeats it.
 */
const REPEAT_AFTER_MS = 5000;
const CONFIRM_MS = 15_000;
const MOST_HEARD = 256;

const NOT_SHOWN = 'Everyone on this call needs a current Quendle version before it can be recorded.';
const NOT_CONFIRMED = 'The recording warning was not confirmed.';
const OTHER_CALL = 'The original call changed before recording could start.';

export function createLiveRecordings(context: SessionContext, needs: LiveRecordingsNeeds): LiveRecordings {
  const { clock, roomId, signal } = context;
  const { deviceSk, authority, people } = needs;
  const changes = createListeners('live recordings');
  const heard = new RecentMap<string, LiveRecording & { readonly id: string; readonly version: number }>(MOST_HEARD);
  let version = 0;

  const areShownOn = (callId: string) =>
    people
      .here()
      .every(({ call }) => call?.id !== callId || call.devices.every(({ recordingProfile }) => recordingProfile === 4));

  return {
    heard: () => [...heard.values()],
    onChange: changes.add,
    areShownOn,
    take(entry) {
      const notice = readRecordingNotice(entry, { roomId, authority });
      if (!notice) return;
      const { recording, capture, call } = notice;
      const key = `${call} ${entry.device}`;
      const before = heard.get(key);
      // versions come from the clock, which may have been set back since the last one
      const isOutdated =
        before?.id === recording.id ? before.version > recording.version : before?.isOn && !recording.on;
      if (isOutdated) return;
      const now = nowSeconds(clock);
      heard.set(key, {
        call,
        recorder: entry.participant,
        name: entry.name,
        isOn: recording.on,
        capture: capture?.capture ?? null,
        id: recording.id,
        version: recording.version,
        since: before?.id === recording.id ? before.since : now,
        heardAt: now,
      });
      changes.tell();
    },
    async announce(capture) {
      const { participant: recorder, call: { id: call } = {} } = people.own();
      if (!call) throw new Error('Join the call to record it.');
      const id = toHex(randomBytes(16));
      const sign = (capture: Capture | null) => {
        version = Math.max(clock.nowMs(), version + 1);
        return signRecordingNotice({ id, capture, version, call, recorder }, context, deviceSk);
      };
      const liveRecording = sign(capture);
      const stands = () => people.own().call?.id === call && areShownOn(call);
      const confirm = async () => {
        if (!areShownOn(call)) throw new Error(NOT_SHOWN);
        await inTime(clock, CONFIRM_MS, NOT_CONFIRMED, () => people.announce({ liveRecording }), signal);
        if (!stands()) throw new Error(OTHER_CALL);
      };
      const stopRepeating = clock.later(() => people.update(), REPEAT_AFTER_MS);
      signal.addEventListener('abort', stopRepeating);
      const end = () => {
        stopRepeating();
        if (signal.aborted) return;
        // it stays in the entry, so that a device which misses it now gets it with the next one
        people.update({ liveRecording: sign(null) });
      };

      try {
        await confirm();
      } catch (error) {
        end();
        throw error;
      }
      return { stands, confirm, end };
    },
  };
}
