import type { ChatMessage } from '../../chat/message.ts';

export type Participant = {
  readonly participant: string;
  readonly name: string | null;
};

/** This person first, then everybody who wrote, each under their newest name. Messages come in order of time. */
export function peopleOf(own: Participant, messages: readonly ChatMessage[]): readonly Participant[] {
  const names = new Map<string, string | null>([[own.participant, null]]);
  for (const { participant, name } of messages) names.set(participant, name ?? names.get(participant) ?? null);
  if (own.name !== null) names.set(own.participant, own.name);
  return Array.from(names, ([participant, name]) => ({ participant, name }));
}

export const samePeople = (before: readonly Participant[], after: readonly Participant[]): boolean =>
  before.length === after.length &&
  before.every(
    ({ participant, name }, index) => after[index]?.participant === participant && after[index].name === name,
  );
