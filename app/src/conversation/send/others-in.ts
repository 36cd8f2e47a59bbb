import type { NamedMember } from '../../../../lib/chat/mentions.ts';
import { everybodyIn } from '../../../../lib/session/people-view.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';

type Others = Pick<RoomSession, 'participant' | 'participants'> & {
  readonly chat: Pick<RoomSession['chat'], 'messages'>;
};

/** Whom a message can call: those who are here, and those who wrote and are away. */
export function othersIn({ participant: me, participants, chat }: Others): readonly NamedMember[] {
  const here = participants();
  const agents = new Set(here.flatMap(({ participant, agent }) => (agent ? [participant] : [])));
  return everybodyIn(here, chat.messages())
    .filter(({ participant }) => participant !== me)
    .map((person) => ({ ...person, agent: agents.has(person.participant) }));
}
