import { expect, test } from 'vitest';
import { type DoorForm, type DoorState, doorModel } from './door-model.ts';

const atDoor: DoorState = {
  phase: { at: 'door', problem: null },
  title: 'Saturday workshop',
  startedHere: false,
  way: 'name',
  byNameAlone: false,
  name: null,
  asked: true,
  nameMissing: false,
  slow: false,
};

test.each<[Partial<DoorState>, string, asksName: boolean, DoorForm['instead']]>([
  [{ way: 'name' }, 'Join', true, 'signIn'],
  [{ way: 'name', name: 'Ann' }, 'Join', true, 'signIn'],
  [{ way: 'name', byNameAlone: true }, 'Join', true, null],
  [{ way: 'signedIn', name: 'Ann' }, 'Continue as Ann', false, null],
  [{ way: 'signedIn' }, 'Continue with your Nostr account', true, null],
  [{ way: 'reconnect', name: 'Ann' }, 'Continue with your Nostr account', false, 'byNameAlone'],
  [{ way: 'extension' }, 'Continue with your Nostr extension', false, 'byNameAlone'],
])('%o goes in with "%s"', (state, button, asksName, instead) => {
  const { form } = doorModel({ ...atDoor, ...state });
  expect(form).toMatchObject({ button, instead, busy: false });
  expect(form?.name !== null).toBe(asksName);
});

test('who was asked at the door keeps the form while they join, and who was not sees the room open', () => {
  const joining: DoorState = { ...atDoor, phase: { at: 'joining', note: 'Joining the room…' } };
  expect(doorModel(joining)).toMatchObject({
    title: 'Saturday workshop',
    lead: 'Joining the room…',
    form: { button: 'Joining…', busy: true, instead: null },
    stop: null,
  });
  expect(doorModel({ ...joining, asked: false, slow: true })).toMatchObject({
    title: 'Opening Saturday workshop',
    form: null,
    stop: 'Stop and go back to your rooms',
  });
});

test('a link that did not open says why, and what can be done', () => {
  const phase = { at: 'failed', problem: 'the group invitation is not available on its relays' } as const;
  expect(doorModel({ ...atDoor, phase })).toMatchObject({
    title: 'Saturday workshop did not open',
    problem: 'The group invitation is not available on its relays.',
    retry: 'Try again',
    stop: 'Go back to your rooms',
  });
});
