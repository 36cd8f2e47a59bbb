import type { ChatMessage } from './message.ts';
import { compareHeld, indexMessages } from './message-index.ts';

/** Some people never give a name, however much they write. */
const names = new WeakMap<readonly ChatMessage[], string | null>();

/** Everybody who has written, in the order of their first message, with their newest name. */
export function writersOf(messages: readonly ChatMessage[]) {
  const byBeginning = [...indexMessages(messages).byWriter].sort(([, [a]], [, [b]]) =>
    a && b ? compareHeld(a, b) : 0,
  );
  return byBeginning.map(([participant, said]) => ({ participant, name: newestName(said) }));
}

function newestName(said: readonly ChatMessage[]): string | null {
  const known = names.get(said);
  if (known !== undefined) return known;
  const name = said.findLast((message) => message.name !== undefined)?.name ?? null;
  names.set(said, name);
  return name;
}
