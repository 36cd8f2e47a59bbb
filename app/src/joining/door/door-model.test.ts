import { expect, test } from 'vitest';
import { type DoorForm, type DoorState, doorModel } from './door-model.ts';

const atDoor: DoorState = {
  phase: { at: 'door', problem: null },
  title: 'Saturday workshop',
  past: null,
  letsMakerIn: null,
  way: 'name',
  byNameAlone: false,
  pairingRanOut: false,
  wasGuest: false,
  hasLeft: false,
  cutOff: null,
  before: null,
  name: null,
  hasGuestsName: false,
  asked: true,
  nameMissing: false,
  slow: false,
};

test.each<[Partial<DoorState>, string, asksName: boolean, DoorForm['instead']]>([
  [{ way: 'name' }, 'Join', true, 'signIn'],
  [{ way: 'name', name: 'Ann' }, 'Join', true, 'signIn'],
  [{ way: 'name', byNameAlone: true }, 'Join', true, null],
  [{ way: 'signedIn', name: 'Ann' }, 'Continue as Ann', false, null],
  [{ way: 'signedIn', name: 'Gus', hasGuestsName: true }, 'Continue with your Nostr account', true, null],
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

test('a person never goes in under another key unasked, and reads why', () => {
  const model = doorModel({ ...atDoor, way: 'otherDevice', pairingRanOut: true });
  expect(model).toMatchObject({
    lead: 'This device’s pass for this room has run out. Ask your other device for a new one.',
    form: { button: 'Sign in with Nostr', name: null, instead: 'byNameAlone' },
  });
});

test('a person who was there as a guest reads that others will not know them', () => {
  const leadTo = (way: DoorState['way']) => doorModel({ ...atDoor, way, wasGuest: true, name: 'Ada' }).lead;
  expect(leadTo('signedIn')).toBe('You were here as a guest. Others will see you as somebody new.');
  expect(leadTo('name')).toBe('You have been invited to this room.');
});

test.each<[Partial<DoorState>, string]>([
  [{}, 'You have been invited to this room.'],
  [{ past: 'made' }, 'Your room is ready.'],
  [{ past: 'visited' }, ''],
  [{ past: 'visited', hasLeft: true }, 'You left this room.'],
])('only a guest who is new to a room reads that they are invited: %o', (state, lead) => {
  expect(doorModel({ ...atDoor, ...state }).lead).toBe(lead);
});

test('a person whose program reaches this computer alone reads it before they are among others', () => {
  const { lead } = doorModel({ ...atDoor, cutOff: 'Your calls reach nobody here.' });
  expect(lead).toBe('You have been invited to this room. Your calls reach nobody here.');
});

test('a link that did not open says why, and what can be done', () => {
  const problem = 'the group invitation is not available on its relays';
  const phase = { at: 'failed', problem, isFinal: false } as const;
  expect(doorModel({ ...atDoor, phase })).toMatchObject({
    title: 'Saturday workshop did not open',
    problem: 'The group invitation is not available on its relays.',
    retry: 'Try again',
    stop: 'Go back to your rooms',
  });
  const final = doorModel({ ...atDoor, phase: { at: 'failed', problem: 'It has ended.', isFinal: true } });
  expect(final).toMatchObject({ lead: 'It has ended.', problem: null, retry: null, stop: 'Go back to your rooms' });
});

test('a person who made the room on another device reads who can let this one in, and not to ask for a link', () => {
  const leads = {
    member:
      'You made this room on another device. Open it there to let this one in, or ask a member who is in the room.',
    maker: 'You made this room on another device. It has to be open there, so that you can let this one in.',
  };
  const request = { step: 'waiting', lead: 'A room member…', name: 'Ann', ask() {}, cancel() {} } as const;
  const phases = [
    { at: 'asking', request: { ...request, step: 'preview' } },
    { at: 'asking', request },
    { at: 'failed', problem: 'Nobody has answered.', isFinal: false },
  ] as const;
  for (const phase of phases) {
    for (const letsMakerIn of ['member', 'maker'] as const) {
      expect(doorModel({ ...atDoor, letsMakerIn, phase }).lead).toBe(leads[letsMakerIn]);
    }
    expect(Object.values(leads)).not.toContain(doorModel({ ...atDoor, phase }).lead);
  }
});
