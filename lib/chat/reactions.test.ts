import { expect, test } from 'vitest';
import type { ChatMessage, Reaction } from './message.ts';
import { parseReaction, QUICK_REACTIONS, reactionIndex, toggleReaction } from './reactions.ts';

const [ann, bob] = ['a1'.repeat(32), 'b2'.repeat(32)];
const target = { messageId: 'hello', participant: ann };
const credential = { id: '', pubkey: '', created_at: 0, kind: 0, tags: [], content: '', sig: '' };
const react = (participant: string, id: string, reaction: Partial<Reaction> = {}): ChatMessage => ({
  id,
  participant,
  device: 'd',
  credential,
  text: id,
  sentAt: 100,
  reaction: { ...target, emoji: '👍', active: true, revision: 1, ...reaction },
});

test('the newest reaction of each person counts, whatever the order of arrival', () => {
  const messages = [
    react(bob, 'third', { revision: 3, active: false }),
    react(bob, 'first'),
    react(ann, 'b', { active: false }),
    react(ann, 'a'),
    react(bob, 'other emoji', { emoji: '🚀' }),
    react(bob, 'same id, other author', { participant: bob }),
  ];
  for (const each of [messages, messages.toReversed()]) {
    const reactions = reactionIndex(each).for(target);
    expect([...reactions.keys()]).toEqual([...QUICK_REACTIONS, '🚀']);
    expect(
      reactions
        .get('👍')
        ?.map(({ id }) => id)
        .sort(),
    ).toEqual(['b', 'third']);
    expect(reactions.get('🚀')).toHaveLength(1);
  }
});

test('pressing an emoji adds the reaction, and pressing it again takes it back', () => {
  const first = toggleReaction(reactionIndex([]), target, bob, '🎉');
  expect(first).toEqual({ ...target, emoji: '🎉', active: true, revision: 1 });
  const second = toggleReaction(reactionIndex([react(bob, 'one', first)]), target, bob, '🎉');
  expect(second).toEqual({ ...first, active: false, revision: 2 });
  const last = react(bob, 'last', { revision: 2 ** 31 - 1 });
  expect(() => toggleReaction(reactionIndex([last]), target, bob, '👍')).toThrow('This reaction cannot be updated');
});

test('the person who reacts and the readers see the same emoji', () => {
  const fox = toggleReaction(reactionIndex([]), target, bob, '🦊');
  expect(parseReaction(JSON.parse(JSON.stringify(fox)))).toEqual(fox);
  const invisible = '👍\ufe0f';
  expect(() => toggleReaction(reactionIndex([]), target, bob, invisible)).toThrow('This reaction cannot be updated');
  expect(parseReaction({ ...fox, emoji: invisible })).toBeNull();
});
