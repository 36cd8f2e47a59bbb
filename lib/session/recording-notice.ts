import { type Capture, type ControlOperation, type OperationOf, parseControlMessage } from '../chat/control-message.ts';
import { isSignedBy, signStatement } from '../chat/signed-statements.ts';
import { isRecord } from '../check.ts';
import type { RosterEntry } from '../room/wire/roster-entry.ts';
import type { SessionContext } from './session-context.ts';

/** The part of a device's roster entry about a recording that it makes, or has made. */
export type RecordingNotice = {
  readonly recording: OperationOf<'recording'>;
  /** Present while the recording runs. */
  readonly capture?: OperationOf<'recording-capture'>;
  /** Older versions do not send this. For them it is the call that they are on. */
  readonly call: string;
};

/** The form in which the recording device writes it, bound to that device. */
type BoundRecordingNotice = RecordingNotice & { readonly recorder: string; readonly device: string };

/** The state of a recording, and the person whose device makes it. */
export type OwnRecording = {
  readonly id: string;
  /** Null once the recording is over. */
  readonly capture: Capture | null;
  readonly version: number;
  readonly call: string;
  readonly recorder: string;
};

export function signRecordingNotice(
  { id, capture, version, call, recorder }: OwnRecording,
  { roomId, device }: Pick<SessionContext, 'roomId' | 'device'>,
  deviceSk: Uint8Array,
): BoundRecordingNotice {
  const recording = signStatement({ op: 'recording', on: capture !== null, id, version }, roomId, deviceSk);
  const made = { id, version, recorder, device };
  return {
    recording,
    ...(capture && { capture: signStatement({ op: 'recording-capture', capture, ...made }, roomId, deviceSk) }),
    call,
    recorder,
    device,
  };
}

/** Null unless the device itself has signed it or, for an older version, the room's authority. */
export function readRecordingNotice(
  { liveRecording: value, recordingProfile = 2, participant, device, call }: RosterEntry,
  { roomId, authority }: { readonly roomId: string; readonly authority?: string | undefined },
): RecordingNotice | null {
  if (!isRecord(value) || recordingProfile < 3) return null;
  const recording = readOperation(value.recording, 'recording');
  const capture = readOperation(value.capture, 'recording-capture') ?? undefined;
  if (!recording || recording.on !== (capture !== undefined)) return null;
  if (capture && (capture.id !== recording.id || capture.version !== recording.version)) return null;

  const isBound = value.call !== undefined;
  const isOwn = (by: typeof value) => by.recorder === participant && by.device === device;
  if (isBound && (recordingProfile !== 4 || !isOwn(value) || (capture && !isOwn(capture)))) return null;
  const recorded = isBound ? value.call : call?.id;
  if (typeof recorded !== 'string' || (recording.on && recorded !== call?.id)) return null;
  const isVouchedForBy = (key: string | undefined) =>
    key !== undefined && [recording, capture].every((said) => !said || isSignedBy(key, said, roomId));
  const isTrue = (isBound && isVouchedForBy(device)) || isVouchedForBy(authority);
  return isTrue ? { recording, ...(capture && { capture }), call: recorded } : null;
}

function readOperation<Op extends ControlOperation['op']>(value: unknown, op: Op): OperationOf<Op> | null {
  const operation = value === undefined ? null : parseControlMessage(JSON.stringify(value));
  return operation?.op === op ? (operation as OperationOf<Op>) : null;
}
