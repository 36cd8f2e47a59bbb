/*
 * Drives `followAgentHearing` with a made-up room and call, while the choice itself is kept in an
 * in-memory device store. `speak` switches the microphone and tells the listeners, which is what
 * makes the code consider asking.
 */
import { expect, test, vi } from 'vitest';
import { createLife } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { deviceInMemory } from '../../records/records-fixture.ts';
import { agentsHear, followAgentHearing } from './hearing.ts';

function callWithAgents(...names: readonly string[]) {
  // The tests get this very array, so a push adds an agent to the running call.
  const people = names.map((name) => ({ name, agent: true }));
  const session = { participants: () => people, calls: { current: { id: 'one' } } };
  const store = deviceInMemory();
  const room = Object.assign(createLife(), { session, page: { store } }) as unknown as OpenRoom;
  const changes = createListeners();
  const own = { tracks: { isOn: () => speaks }, mesh: { follow: vi.fn() } };
  let speaks = false;
  const call = { own, onChange: changes.add } as unknown as Parameters<typeof followAgentHearing>[1];
  const speak = (next: boolean) => {
    speaks = next;
    changes.tell();
  };
  return { hearing: followAgentHearing(room, call), session, store, speak, follow: own.mesh.follow, people };
}

test('a member who speaks while agents are there is asked once a call', () => {
  const { hearing, session, speak, people } = callWithAgents('Robin');
  expect(hearing.question).toBeNull();
  speak(true);
  expect(hearing.question).toBe('Robin is an agent on this call.');
  people.push({ name: 'Wren', agent: true });
  // No change was told in between: the question is put together anew at each reading.
  expect(hearing.question).toBe('2 agents are on this call.');
  hearing.dismiss();
  speak(false);
  // The call's id is already among those asked about, so turning the microphone on again brings no
  // question.
  speak(true);
  expect(hearing.question).toBeNull();
  // Only the id tells calls apart, so a new one allows a new question.
  session.calls.current = { id: 'another' };
  speak(true);
  expect(hearing.question).not.toBeNull();
});

test('a yes holds in all rooms and reaches the call at once; a choice that cannot be read is a no', () => {
  const { hearing, store, speak, follow } = callWithAgents('Robin');
  hearing.choose(true);
  // `follow` runs with each choice, yes or no, hence 1 here and 2 below.
  expect([agentsHear(store), follow.mock.calls.length]).toEqual([true, 1]);
  speak(true);
  expect(hearing.question).toBeNull();
  hearing.choose(false);
  expect([agentsHear(store), follow.mock.calls.length]).toEqual([false, 2]);
  // All but `get` is copied from the working store, so the false comes from the failed reading.
  const broken = Object.assign({}, store, {
    get() {
      throw new Error('sealed');
    },
  });
  expect(agentsHear(broken)).toBe(false);
});
