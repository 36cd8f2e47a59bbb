/*
 * Presses the buttons of the private groups model against the in-memory world and checks what the
 * status says after each. The single test is one long path: pairing fails and then succeeds, a
 * second model finds the route again, a group is made, and wrong input is refused. Its steps build
 * on each other through the same model, so their order matters.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { toBase64 } from '../../../lib/crypto/bytes.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { createGroupsWorld, RELAYS } from './groups-fixture.ts';
import { createGroupsModel, type GroupsActions } from './groups-model.ts';
import { HOLDS, TOLD } from './groups-texts.ts';

beforeEach(() => {
  vi.stubEnv('MLS_INVITATION_PROFILE', 'admin2');
  vi.stubEnv('ACCOUNT_NETWORK_DEFAULT', 'private-invitations');
});

/** Ann with the dialog open. */
async function openDialog() {
  const world = createGroupsWorld();
  const ann = await world.newPerson();
  const life = createLife();
  // The answer to the model's question, read when it is asked, so a test can change it after the
  // dialog was opened.
  const says = { yes: false };
  const model = createGroupsModel(
    {
      sheet: { ...life, redraw() {}, stayOpenFor: (work) => work },
      controller: ann.openDialog(life),
      ask: async () => says.yes,
    },
    async () => {},
  );
  const settled = () => expect.poll(() => model.isBusy).toBe(false);
  /** Presses a button, and gives what the dialog says afterwards. */
  const press = async (work: (actions: GroupsActions) => void) => {
    // Waits beforehand as well, because a new model is already busy reading its routes and drops
    // anything pressed meanwhile.
    await settled();
    work(model.actions);
    await settled();
    return model.status;
  };
  return { world, ann, model, life, press };
}

test('a person who opens their groups again finds the way to their home server, and what cannot be asked for is said at once', async () => {
  expectWarning('this could not be done');
  const { world, ann, model, press } = await openDialog();
  expect(await press(({ readRoutes }) => readRoutes())).toBe('0 saved room route(s).');
  expect(await press(({ pair }) => pair('yarnel:none', RELAYS.join()))).toContain('Use a current Yarnel pairing code');
  expect(await press(({ pair }) => pair(world.pairingCode(), RELAYS.join()))).toBe(TOLD.paired);
  const routeId = model.routes[0]?.routeId ?? '';
  // Nothing is pressed on this second model, so its routes can only come from the read that it
  // starts by itself.
  const again = createGroupsModel(
    {
      sheet: { ...createLife(), redraw() {}, stayOpenFor: (work) => work },
      controller: ann.openDialog(),
      ask: async () => true,
    },
    async () => {},
  );
  await expect.poll(() => again.routes).toEqual(model.routes);

  // One more than the 30 days allowed, just as the 1 hour further down is one less than the least
  // of 2.
  expect(await press(({ create }) => create(routeId, 'Garden', 31))).toBe(HOLDS.days);
  expect(await press(({ create }) => create(routeId, 'Garden', 7))).toContain('saved locally with its witness');
  const session = model.rooms?.[0]?.session ?? '';
  const guest = { persona: '1', device: '2', rendezvous: '3', leafHome: '4' };
  expect(await press(({ issue }) => issue(session, guest, 1))).toBe(HOLDS.hours);
  expect(await press(({ issue }) => issue(session, guest, 6))).toBe(HOLDS.guest);
  for (const [text, told] of [
    ['', HOLDS.notBase64],
    ['no bytes', HOLDS.notBase64],
    [toBase64(new Uint8Array(138)), HOLDS.tooLong],
  ] as const) {
    // atob ignores the space in 'no bytes' and decodes it; it is refused because encoding the
    // result again gives another text. The last text holds 138 bytes, one too many for a request.
    model.bytes.request = text;
    expect(await press(({ register }) => register(routeId))).toBe(told);
  }
});
