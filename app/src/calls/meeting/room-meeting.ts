import type { ControlOperation, OperationOf } from '../../../../lib/chat/control-message.ts';
import { type Meeting, maySpeak, setMeetingOn, setSpeaker } from '../../../../lib/chat/meeting.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { isSignedBy } from '../../../../lib/chat/signed-statements.ts';
import { every, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { createTurns } from '../../../../lib/flow/turns.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { labelsInRoom } from '../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { turnedOffText } from './meeting-words.ts';

/** Who may speak on the room's calls, as the person who made the room says it, and who asks to. */
export type RoomMeeting = {
  readonly isOn: boolean;
  isSpeaker(participant: string): boolean;
  /** Whether a member may speak. True for all while the room holds no meeting. The others are neither heard nor seen. */
  maySpeak(participant: string): boolean;
  /** Since when hands are up. */
  readonly hands: ReadonlyMap<string, Seconds>;
  raiseHand(isUp: boolean): void;
  /** Null for members who did not make the room. */
  readonly host: MeetingHost | null;
  readonly readers: {
    meeting(operation: OperationOf<'meeting'>, said: Said): void;
    hand(operation: OperationOf<'hand'>, said: Said): void;
  };
  onChange(listener: () => void): () => void;
};

export type MeetingHost = {
  setOn(isOn: boolean): void;
  setSpeaker(participant: string, speaks: boolean): void;
};

/** Who said something on the room's control channel, and when. */
export type Said = Pick<ChatMessage, 'participant' | 'sentAt'>;

export type RoomMeetingNeeds = {
  /** The key whose word counts. Null in a room without a keeper. */
  readonly authority: string | null;
  sayToRoom(operation: ControlOperation): Promise<void>;
  /** Says something between the room's messages. */
  note(text: string, at: Seconds): void;
  /** Turns off what this person gives into the call. Gives what was on, in words. */
  silence(): readonly string[];
};

/** An older change is history for a member who hears it now, and makes no note. */
const NEWS_SECONDS = 60;
const HAND_NEWS_SECONDS = 30;
const HAND_SECONDS = 900;
/** The meeting is announced again after this time, for members who have come meanwhile under another key of the room. */
const REPEAT_MS = 30 * 60_000;

const NONE: Meeting = { on: false, speakers: [], version: 0 };
const ON = 'This call is now in meeting mode: only speakers can talk or show video.';
const OFF = 'Meeting mode is off: everybody can talk again.';
const YOUR_TURN = 'You are a speaker now. Your microphone and camera are yours to turn on.';

export function createRoomMeeting(room: OpenRoom, needs: RoomMeetingNeeds): RoomMeeting {
  const { authority, sayToRoom, note, silence } = needs;
  const { session, page } = room;
  const { clock } = page;
  const me = session.participant;
  const changes = createListeners('meeting');
  /** When each person last raised or lowered their hand. */
  const heardAt = new Map<string, number>();
  const hands = new Map<string, number>();
  /** The meeting as signed by the keeper, which all members can check. */
  let signed: OperationOf<'meeting'> | null = null;
  const inTurn = createTurns();

  const meeting = (): Meeting => signed ?? NONE;
  const label = (participant: string) => labelsInRoom(session)(participant);
  const isNews = ({ sentAt }: Said, seconds: Seconds) => sentAt >= nowSeconds(clock) - seconds;
  // the call goes on while another room is on screen
  const tell = (text: string) => page.showStatus({ kind: 'done', text });

  async function tryTo(work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      page.showStatus({ kind: 'problem', text: messageOf(error) });
    }
  }

  function apply(next: OperationOf<'meeting'>, sentAt: Seconds, isAnnounced: boolean): void {
    const before = meeting();
    if (next.version <= before.version) return;
    signed = next;
    if (session.calls.current) followOnCall(maySpeak(before, me), isAnnounced);
    if (maySpeak(next, me) && hands.has(me)) raiseHand(false);
    if (isAnnounced && next.on !== before.on) note(next.on ? ON : OFF, sentAt);
    changes.tell();
  }

  function followOnCall(couldSpeak: boolean, isAnnounced: boolean): void {
    if (!maySpeak(meeting(), me)) {
      const ended = silence();
      if (ended.length > 0) tell(`Meeting mode: only speakers can talk or show video. ${turnedOffText(ended)}`);
    } else if (meeting().on && !couldSpeak && isAnnounced) tell(YOUR_TURN);
  }

  function takeHand(participant: string, isUp: boolean, at: Seconds): void {
    if ((heardAt.get(participant) ?? 0) > at) return;
    heardAt.set(participant, at);
    const wasUp = hands.has(participant);
    if (isUp && !wasUp) hands.set(participant, at);
    if (!isUp) hands.delete(participant);
    if (isUp !== wasUp) changes.tell();
  }

  function raiseHand(isUp: boolean): void {
    takeHand(me, isUp, nowSeconds(clock));
    void tryTo(() => sayToRoom({ op: 'hand', up: isUp }));
  }

  /** Changes the meeting. Changes run one after the other: each begins where the one before has led. */
  function change(next: (from: Meeting) => Meeting, text: string | null = null): void {
    const work = inTurn(async () => {
      const { on, speakers, version } = next(meeting());
      const said = session.sign({ op: 'meeting', on, speakers, version });
      await sayToRoom(said);
      apply(said, nowSeconds(clock), true);
      if (text) tell(text);
    });
    void tryTo(() => work);
  }

  if (session.keepsRoom) {
    const repeat = async () => {
      if (signed?.on) await sayToRoom(signed);
    };
    room.onClose(every(clock, REPEAT_MS, () => void tryTo(repeat)));
  }
  return {
    get isOn() {
      return meeting().on;
    },
    isSpeaker: (participant) => meeting().speakers.includes(participant),
    maySpeak: (participant) => maySpeak(meeting(), participant),
    hands,
    raiseHand,
    host: session.keepsRoom
      ? {
          setOn(isOn) {
            change((from) => {
              const next = setMeetingOn(from, isOn, clock.nowMs());
              return isOn ? setSpeaker(next, me, true, 0) : next;
            });
          },
          setSpeaker(participant, speaks) {
            const text = `${label(participant)} is ${speaks ? 'a speaker now' : 'no longer a speaker'}.`;
            change((from) => setSpeaker(from, participant, speaks, clock.nowMs()), text);
          },
        }
      : null,
    readers: {
      meeting(operation, said) {
        if (authority !== null && isSignedBy(authority, operation, session.roomId))
          apply(operation, said.sentAt, isNews(said, NEWS_SECONDS));
      },
      hand({ up }, said) {
        const { participant, sentAt } = said;
        const wasUp = hands.has(participant);
        takeHand(participant, up && isNews(said, HAND_SECONDS), sentAt);
        const isNew = !wasUp && hands.has(participant) && participant !== me;
        if (session.keepsRoom && isNew && isNews(said, HAND_NEWS_SECONDS))
          tell(`${label(participant)} raised their hand.`);
      },
    },
    onChange: changes.add,
  };
}
