import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { lookOf } from '../../../../lib/room/name-look.ts';
import { MAX_DISPLAY_NAME_LENGTH } from '../../../../lib/room/names.ts';
import { everybodyIn, type KnownPerson, type NamedPerson } from '../../../../lib/session/people-view.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import { shortNpub } from '../../account/short-npub.ts';
import type { Oneself } from '../oneself.ts';

/** How a person is called in the room; with the name that a message gave them, in case the room knows none. */
export type PersonLabel = (participant: string, said?: string) => string;

/** The program’s own word for the person. */
const YOU = lookOf('You').seen;

/**
 * People choose their names freely: where two names look the same, or one pretends to be another, the key stands beside it. The
 * reader’s own key as a guest is not told apart from them. People without a name here are called as the reader knows them.
 *
 * The name of a silent person stays free. Otherwise a guest who looks in once under a member’s name would put a key beside that name
 * for good, and so would members who were here as guests before they signed in.
 */
export function labelPeople(
  people: readonly KnownPerson[],
  reader?: Oneself,
  acquaintances?: RoomSession['known'],
): PersonLabel {
  const { participant: me, guest = null } = reader ?? {};
  let known: ReturnType<typeof bearersAmong> | null = null;
  return (person, said) => {
    const participant = (person === guest && me) || person;
    // many people are listed whose name is never asked for
    known ??= bearersAmong(guest ? people.filter((each) => each.participant !== guest) : people);
    const names = acquaintances?.();
    const { text, seen, isDisguised } = lookOf(
      known.names.get(participant) ?? said ?? names?.nameOf(participant) ?? '',
    );
    if (!text) return shortNpub(participant);
    const bearer = known.bearers.get(seen);
    const isTheirs = (bearer === undefined || bearer === participant) && !names?.isOfAnother(seen, participant);
    const isClear = isTheirs && !isDisguised && seen !== YOU;
    return isClear ? text : `${text} (${shortNpub(participant)})`;
  };
}

/** The name of a room is cut where it is too long, and would lose the key beside it. */
export const asTitle = (label: string, participant: string): string =>
  [...label].length <= MAX_DISPLAY_NAME_LENGTH ? label : shortNpub(participant);

function bearersAmong(people: readonly KnownPerson[]) {
  /** Null for a name that several people bear. */
  const bearers = new Map<string, string | null>();
  for (const { participant, name, isSilent } of people) {
    const { text, seen } = lookOf(name ?? '');
    if (text && !isSilent) bearers.set(seen, bearers.has(seen) ? null : participant);
  }
  return { bearers, names: new Map(people.map(({ participant, name }) => [participant, name])) };
}

type PeopleOfRoom = {
  participants(): readonly NamedPerson[];
  readonly chat: { messages(): readonly ChatMessage[] };
  readonly reader?: Oneself;
  readonly known?: RoomSession['known'] | undefined;
  readonly seenPeople?: RoomSession['seenPeople'] | undefined;
};

type Everybody = (
  here: readonly NamedPerson[],
  messages: readonly ChatMessage[],
  seen: readonly NamedPerson[] | undefined,
) => readonly KnownPerson[];

type MadeLabels = {
  readonly here: readonly NamedPerson[];
  readonly seen: readonly NamedPerson[] | undefined;
  readonly guest: Oneself['guest'];
  readonly label: PersonLabel;
};

/** Gives the same labels until the room has other people or messages: calls and lists are drawn again and again. */
function createLabels(everybody: Everybody) {
  /** The labels made last, by a room’s messages. */
  const made = new WeakMap<readonly ChatMessage[], MadeLabels>();
  return ({ participants, chat, reader, known, seenPeople }: PeopleOfRoom): PersonLabel => {
    const [here, messages, seen] = [participants(), chat.messages(), seenPeople?.()];
    const guest = reader?.guest ?? null;
    const before = made.get(messages);
    if (before?.here === here && before.seen === seen && before.guest === guest) return before.label;
    const label = labelPeople(everybody(here, messages, seen), reader, known);
    made.set(messages, { here, seen, guest, label });
    return label;
  };
}

/** How people are called in a room and on its calls. A newcomer may bear the name of a member who has written and is away. */
export const labelsInRoom = createLabels(everybodyIn);

/**
 * How people are called where the reader decides whom to remove, let in or answer in private. Silent people may have the room’s key
 * as well, so there all people who bear the same name are told apart.
 */
export const labelsToDecide = createLabels((here, messages, seen = []) => everybodyIn([...seen, ...here], messages));
