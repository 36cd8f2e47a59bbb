import { expect, test } from 'vitest';
import { seededRandom } from '../../testing/moody-relay.ts';
import { buildConversation } from './conversation-view.ts';
import { type ChatMessage, compareMessages } from './message.ts';
import { reactionIndex } from './reactions.ts';
import { writersOf } from './writers.ts';

const credential = { id: '', pubkey: '', created_at: 0, kind: 0, tags: [], content: '', sig: '' };
const PEOPLE = ['ann', 'bob'] as const;
const ROUNDS = 50;
const STEPS = 12;

/** Few ids and few seconds, so that messages often refer to each other, also to missing ones. */
function createChatter(random: () => number) {
  const below = (count: number) => Math.floor(random() * count);
  const ref = () => ({ participant: PEOPLE[below(2)] as string, messageId: `${below(16)}` });
  const subjects: readonly (() => Partial<ChatMessage>)[] = [
    () => ({}),
    () => ({ name: `${below(3)}` }),
    () => ({ reply: ref() }),
    () => ({ thread: ref() }),
    () => ({ replaces: ref().messageId }),
    () => ({ retracts: ref().messageId }),
    () => ({ reaction: { ...ref(), emoji: '👍', active: below(2) === 0, revision: 1 + below(3) } }),
  ];
  const say = (): ChatMessage => {
    const { participant, messageId: id } = ref();
    const text = `${below(1000)}`;
    return {
      id,
      participant,
      device: '',
      credential,
      text,
      sentAt: below(50),
      ...subjects[below(subjects.length)]?.(),
    };
  };
  return { below, say };
}

/** Everything that can be asked about a conversation. */
function lookAt(messages: readonly ChatMessage[]) {
  const { byKey, stream } = buildConversation(messages);
  const reactions = reactionIndex(messages);
  return {
    byKey,
    stream,
    writers: writersOf(messages),
    reactions: messages.map(({ id, participant }) => reactions.for({ messageId: id, participant })),
  };
}

test('a list that follows another gives the same answers as one that is indexed anew', () => {
  const { below, say } = createChatter(seededRandom(1));
  for (let round = 0; round < ROUNDS; round++) {
    const lists: (readonly ChatMessage[])[] = [[]];
    for (let step = 0; step < STEPS; step++) {
      const held = new Map(lists.at(-1)?.map((message) => [`${message.participant} ${message.id}`, message]));
      // like a log that drops its oldest messages, adds new ones, and gets its own from a relay
      for (const key of [...held.keys()].slice(0, below(3))) held.delete(key);
      for (const message of Array.from({ length: below(4) }, say)) {
        const key = `${message.participant} ${message.id}`;
        const known = held.get(key);
        held.set(key, known ? { ...known, lane: 'public' } : message);
      }
      const messages = [...held.values()].sort(compareMessages);
      lists.push(messages);
      expect(lookAt(messages)).toEqual(lookAt(structuredClone(messages)));
    }
    // a caller that still uses an earlier list gets that list's answers
    const earlier = lists[below(STEPS)] ?? [];
    expect(lookAt(earlier)).toEqual(lookAt(structuredClone(earlier)));
  }
});
