import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { followKeeperLists, type KeeperLists } from '../../../../lib/session/agent/keeper-lists.ts';
import { turnedOffText } from '../../calls/meeting/meeting-words.ts';
import { labelsInRoom, type PersonLabel } from '../../conversation/log/person-label.ts';
import type { RoomNotes } from '../../conversation/notes/room-notes.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createSayToRoom, type SayToRoom } from '../facts/say-to-room.ts';
import { type AgentHosts, followAgentHosts } from './agent-hosts.ts';
import { type AgentQuestions, answerLine, createAgentQuestions } from './agent-questions.ts';
import { isRecent } from './is-recent.ts';
import { followNudge, type Nudge } from './nudge.ts';
import { type ControlReaders, readControlMessages } from './read-control.ts';

/** What programs in the room tell each other, as far as people have to do with it. */
export type RoomControl = {
  readonly keeper: KeeperLists;
  readonly hosts: AgentHosts;
  readonly sayToRoom: SayToRoom;
  readonly nudge: Nudge;
  /** How people of the room are called now. */
  labels(): PersonLabel;
  /** Begins to read what is said. Gives the questions of agents. */
  read(needs: ControlNeeds): AgentQuestions;
};

export type ControlNeeds = {
  /** Readers of all other control messages. */
  readonly readers: ControlReaders;
  /** Says something between the room's messages. */
  readonly note: RoomNotes['add'];
  /** Turns off what this person gives into the call. Gives what that was, in words. */
  silence(): readonly string[];
};

export function followRoomControl(room: OpenRoom): RoomControl {
  const { session, access, page, say } = room;
  const { clock } = page;
  const authority = access?.authority ?? null;
  const sayToRoom = createSayToRoom(room);
  const keeper = followKeeperLists({ session, authority });
  const hosts = followAgentHosts(room, sayToRoom);
  const nudge = followNudge(room, keeper, sayToRoom);
  const labels = () => labelsInRoom(session);

  return {
    keeper,
    hosts,
    sayToRoom,
    nudge,
    labels,
    read({ readers, note, silence }) {
      const questions = createAgentQuestions({
        session,
        keeper,
        clock,
        onAnswer(by, verdict, question, at) {
          const label = labels();
          note(answerLine(label(by), verdict, label(question.from), question), at);
        },
      });
      room.onClose(questions.close);
      readControlMessages(room, {
        ...readers,
        ...keeper.readers,
        ...hosts.readers,
        ...questions.readers,
        ...nudge.readers,
        mute({ participant }, said) {
          const isMeant = participant === session.participant && keeper.admins.includes(said.participant);
          if (!isMeant || !isRecent(said, nowSeconds(clock))) return;
          const text = `${labels()(said.participant)} asked you to mute. ${turnedOffText(silence())}`;
          say({ kind: 'done', text });
          note(text, said.sentAt);
        },
      });
      return questions;
    },
  };
}
