import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createRoomContext } from '../../open/room-context.ts';
import { createDoor, type DoorNeeds } from './show-door.ts';

afterEach(() => document.body.replaceChildren());

type Writable<T> = { -readonly [Key in keyof T]: T[Key] };

const WITHOUT_CALL = { mic: false, camera: false, relayOnly: false };

function openDoor(person: Partial<ReturnType<DoorNeeds['visitor']>> = {}) {
  const element = document.body.appendChild(document.createElement('section'));
  element.hidden = true;
  const clock = createFakeClock();
  const visitor: Writable<ReturnType<DoorNeeds['visitor']>> = {
    signedIn: false,
    remembered: false,
    hasPass: false,
    pairingRanOut: false,
    wasGuest: false,
    hasLeft: false,
    extension: false,
    name: null,
    hasGuestsName: false,
    guestName: null,
    switchPersona: null,
    ...person,
  };
  const needs = {
    join: vi.fn<DoorNeeds['join']>(async () => {}),
    confirmInRoom: vi.fn<DoorNeeds['confirmInRoom']>(async () => true),
    signIn: vi.fn<DoorNeeds['signIn']>(async () => null),
    retry: vi.fn(async () => {}),
    switchPersona: vi.fn(),
    stop: vi.fn(),
    goBack: vi.fn(),
    hidesAddress: () => false,
    projectOf: () => null,
    pastIn: () => null,
    letsMakerIn: () => null,
    cutOff: () => null,
  };
  const show = createDoor({ ...needs, element, clock, visitor: () => visitor });
  const room = createRoomContext('link', 'Saturday workshop');
  const draw = () => show(room);
  room.on('phase', draw);
  room.show({ at: 'door', problem: null });
  const find = (selector: string) => element.querySelector<HTMLInputElement>(selector);
  return { ...needs, element, clock, visitor, room, draw, show, find };
}

test('a name is typed and joins with the keyboard alone, whatever is redrawn meanwhile', async () => {
  const { room, draw, find, join } = openDoor();
  await userEvent.keyboard('  {Enter}');
  expect(find('#displayNameHint')?.textContent).toBe('Enter a name.');
  expect(join).not.toHaveBeenCalled();

  await userEvent.keyboard('An');
  draw();
  await userEvent.keyboard('n');
  room.show({ at: 'door', problem: 'Could not reach the network.' });
  await userEvent.keyboard('{Enter}');
  expect(join.mock.calls).toEqual([[room, { name: 'Ann', byNameAlone: false, call: WITHOUT_CALL }]]);

  room.show({ at: 'joining', note: 'Joining the room…' });
  await userEvent.keyboard('{Enter}');
  expect(join).toHaveBeenCalledTimes(1);
  expect(find('#displayName')?.value).toBe('  Ann');
});

test('the account comes back first, and a person without a name is asked for it', async () => {
  const { visitor, room, find, signIn, join } = openDoor({ remembered: true });
  await userEvent.keyboard('{Enter}');
  expect(signIn).toHaveBeenCalledTimes(1);
  expect(join).not.toHaveBeenCalled();

  signIn.mockImplementation(async () => Object.assign(visitor, { signedIn: true }));
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => document.activeElement).toBe(find('#displayName'));
  await userEvent.keyboard('Ann{Enter}');
  expect(join.mock.calls).toEqual([[room, { name: 'Ann', byNameAlone: false, call: WITHOUT_CALL }]]);
});

test('a name in place of the account is a choice that the person confirms', async () => {
  const { room, find, visitor, confirmInRoom, join } = openDoor({ remembered: true, name: 'Ann' });
  confirmInRoom.mockResolvedValueOnce(false);
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.poll(() => confirmInRoom.mock.calls.length).toBe(1);
  expect(join).not.toHaveBeenCalled();
  await userEvent.keyboard('{Enter}');
  // what the account is called would tell who they are
  await expect.poll(() => find('#displayName')?.value).toBe('');
  await userEvent.keyboard('Shadow{Enter}');
  const guest = { name: 'Shadow', byNameAlone: true, call: WITHOUT_CALL };
  await expect.poll(() => join.mock.calls).toEqual([[room, guest]]);

  visitor.guestName = 'Shadow';
  room.show({ at: 'door', problem: 'Could not reach the network.' });
  expect(find('#displayName')?.value).toBe('Shadow');
});

test('a person who wants to be heard or seen at once says so at the door, and it holds through a failure', async () => {
  const { room, find, join } = openDoor({ name: 'Ann', signedIn: true });
  find('.door-call summary')?.click();
  for (const id of ['#joinMic', '#joinRelayOnly']) find(id)?.click();
  room.show({ at: 'joining', note: 'Joining the room…' });
  room.show({ at: 'door', problem: 'Could not reach the network.' });
  expect(['#joinMic', '#joinCamera', '#joinRelayOnly'].map((id) => find(id)?.checked)).toEqual([true, false, true]);
  find('#join')?.click();
  await expect.poll(() => join.mock.calls[0]?.[1].call).toEqual({ mic: true, camera: false, relayOnly: true });
});

test('after eight seconds the person may give up, and the next room starts afresh', async () => {
  const { clock, room, show, find, stop, element } = openDoor();
  room.show({ at: 'joining', note: 'Joining the room…' });
  await clock.pass(7_999);
  expect(find('#stopOpening')).toBeNull();
  await clock.pass(1);
  find('#stopOpening')?.click();
  expect(stop).toHaveBeenCalledTimes(1);

  show(createRoomContext('other', 'Other room'));
  expect(find('#stopOpening')).toBeNull();
  expect(find('#arrivalTitle')?.textContent).toBe('Opening Other room');
  show(null);
  await clock.pass(8_000);
  expect([element.hidden, element.innerHTML]).toEqual([true, '']);
});

test('the door does not take the focus from a field in which the person types', () => {
  const search = document.body.appendChild(document.createElement('input'));
  search.focus();
  openDoor();
  expect(document.activeElement).toBe(search);
});

test('a person with several personas can go in as another one', async () => {
  const { find, switchPersona, room } = openDoor({
    signedIn: true,
    switchPersona: 'Switch persona · Work was last used here',
  });
  expect(find('#doorPersonas')?.textContent).toBe('Switch persona · Work was last used here');
  find('#doorPersonas')?.click();
  expect(switchPersona).toHaveBeenCalledOnce();
  room.show({ at: 'joining', note: 'Joining the room…' });
  expect(find('#doorPersonas')).toBeNull();
});

test('a person who came from another room can go back there when the next one does not open', () => {
  const { show, find, room, goBack } = openDoor();
  const failed = { at: 'failed', problem: 'No relay answers.', isFinal: false } as const;
  room.show(failed);
  expect(find('#returnToPreviousRoom')).toBeNull();

  room.show({ at: 'joined' });
  for (const title of ['Attic', 'Garden']) {
    const next = createRoomContext(title, title);
    next.show(failed);
    show(next);
  }
  expect(find('#returnToPreviousRoom')?.textContent).toBe('Back to Saturday workshop');
  find('#returnToPreviousRoom')?.click();
  expect(goBack).toHaveBeenCalledExactlyOnceWith(room);
});
