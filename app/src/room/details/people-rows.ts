import { lookOf } from '../../../../lib/room/name-look.ts';
import type { NamedPerson } from '../../../../lib/session/people-view.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import { setApart } from '../../../../lib/ui/set-apart.ts';
import { labelsToDecide } from '../../conversation/log/person-label.ts';
import { worksFor } from '../../conversation/log/works-for.ts';
import type { HostActions } from '../control/host-actions.ts';

export type PersonRow = {
  readonly participant: string;
  readonly name: string;
  readonly isSelf: boolean;
  readonly isHere: boolean;
  /** Such as "You". */
  readonly notes: readonly string[];
  readonly canBeRemoved: boolean;
  /** The reader may ask the room's keeper for it. */
  readonly canBeManaged: boolean;
};

type Room = Pick<RoomSession, 'participant' | 'participants' | 'keepsRoom' | 'nextMembers'> & {
  readonly known?: RoomSession['known'];
  readonly seenPeople?: RoomSession['seenPeople'];
  readonly chat: Pick<RoomSession['chat'], 'messages'>;
};

/**
 * The names of members who were in the room before its shared key was replaced, and have not come along. They are told nothing under
 * the old key, since a thief may have it. `guest` is the reader, too.
 */
export function leftBehind(
  room: Room & Pick<RoomSession, 'isRemoved'>,
  before: readonly NamedPerson[],
  guest: string | null = null,
): readonly string[] {
  const along = new Set([...room.nextMembers(), guest]);
  const nameOf = labelsToDecide(room);
  return before
    .filter(({ participant }) => !along.has(participant) && !room.isRemoved(participant))
    .map(({ participant, name }) => nameOf(participant, name ?? undefined));
}

/**
 * Everybody who gets the room's next key: first this person, then who is here, programs last, then the others; each of these by
 * name. `guest` is the reader, too.
 */
export function peopleRows(
  { participant: own, participants, known, seenPeople, chat, keepsRoom, nextMembers }: Room,
  { isAdmin, keeper }: Pick<HostActions, 'isAdmin' | 'keeper'>,
  guest: string | null = null,
): readonly PersonRow[] {
  const here = new Map(participants().map((person) => [person.participant, person]));
  const nameOf = labelsToDecide({ participants, known, seenPeople, chat, reader: { participant: own, guest } });
  const place = (participant: string) => {
    const person = here.get(participant);
    if (participant === own) return 0;
    if (!person) return 3;
    return person.agent ? 2 : 1;
  };
  return [...new Set([...here.keys(), ...nextMembers()])]
    .filter((participant) => participant !== guest)
    .map((participant) => {
      const person = here.get(participant);
      const notes = [
        participant === own && 'You',
        !person && 'Not here now',
        person?.agent && 'Agent',
        person?.owner && worksFor(person.owner, nameOf).text,
        participant === keeper && 'looks after this room',
        person && person.devices.length > 1 && `${person.devices.length} devices`,
      ];
      return {
        participant,
        name: nameOf(participant),
        isSelf: participant === own,
        isHere: person !== undefined,
        notes: notes.filter((note) => typeof note === 'string'),
        canBeRemoved: keepsRoom && participant !== own,
        canBeManaged: isAdmin && !keepsRoom && participant !== own && participant !== keeper,
      };
    })
    .sort((a, b) => place(a.participant) - place(b.participant) || a.name.localeCompare(b.name));
}

/**
 * What a keeper or an admin has to know before they remove a person. A guest who has signed in since is on the list twice. The entry
 * that stays gets the room's next key, and by it the removed person reads on.
 */
export function warningsBeforeRemoval({ participant, name }: PersonRow, rows: readonly PersonRow[]): readonly string[] {
  const { seen } = lookOf(name);
  const others = rows.filter((row) => (row.canBeRemoved || row.canBeManaged) && row.participant !== participant);
  const namesakes = others.filter((row) => seen && lookOf(row.name).seen === seen);
  return [
    ...namesakes.map(
      (row) => `${setApart(row.name)} stays in the room. If that is the same person, remove them as well.`,
    ),
    ...(others.length > namesakes.length ? [OTHER_NAMES] : []),
  ];
}

const OTHER_NAMES = 'If this person has been here under another name too, remove them under that name as well.';
