import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { lookOf } from '../../../../lib/room/name-look.ts';
import { everybodyIn, type NamedPerson } from '../../../../lib/session/people-view.ts';
import { shortNpub } from '../../account/short-npub.ts';

/** How a person is called in the room; with the name that a message gave them, in case the room knows none. */
export type PersonLabel = (participant: string, said?: string) => string;

/** As this person is called by the program. */
const YOU = lookOf('You').seen;

/** Anybody can call themselves anything: where two names look the same, or one pretends to be another, the key stands beside it. */
export function labelPeople(people: readonly NamedPerson[]): PersonLabel {
  let known: ReturnType<typeof bearersAmong> | null = null;
  return (participant, said) => {
    // many are listed of whom nobody is named
    known ??= bearersAmong(people);
    const { text, seen, isDisguised } = lookOf(known.names.get(participant) ?? said ?? '');
    if (!text) return shortNpub(participant);
    const bearer = known.bearers.get(seen);
    const isClear = (bearer === undefined || bearer === participant) && !isDisguised && seen !== YOU;
    return isClear ? text : `${text} (${shortNpub(participant)})`;
  };
}

function bearersAmong(people: readonly NamedPerson[]) {
  /** Null for a name that several people bear. */
  const bearers = new Map<string, string | null>();
  for (const { participant, name } of people) {
    const { text, seen } = lookOf(name ?? '');
    if (text) bearers.set(seen, bearers.has(seen) ? null : participant);
  }
  return { bearers, names: new Map(people.map(({ participant, name }) => [participant, name])) };
}

type PeopleOfRoom = {
  participants(): readonly NamedPerson[];
  readonly chat: { messages(): readonly ChatMessage[] };
};

/** By the messages of a room. Calls are drawn several times a second. */
const made = new WeakMap<
  readonly ChatMessage[],
  { readonly here: readonly NamedPerson[]; readonly label: PersonLabel }
>();

/** How everybody in a room is called, there and on its calls. Somebody may bear the name of one who has written and is away. */
export function labelsInRoom({ participants, chat }: PeopleOfRoom): PersonLabel {
  const [here, messages] = [participants(), chat.messages()];
  const before = made.get(messages);
  if (before?.here === here) return before.label;
  const label = labelPeople(everybodyIn(here, messages));
  made.set(messages, { here, label });
  return label;
}
