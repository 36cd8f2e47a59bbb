import { beforeEach, expect, test, vi } from 'vitest';
import { fromUtf8, toHex, utf8 } from '../../crypto/bytes.ts';
import { PersonaStorageError, type PersonaView } from '../custody/types.ts';
import { forgeCommit, forgeTexts, keysFor } from '../engine/altered-program-fixture.ts';
import { activeValue, approve, createWorld, refused } from './rooms-fixture.ts';

const DAY = 86_400;
const STALE = { state: 'pending', reason: 'stale', refused: false };
const id = (byte: number) => toHex(new Uint8Array(32).fill(byte));

beforeEach(() => {
  vi.stubEnv('MLS_INVITATION_PROFILE', 'admin2');
  vi.stubEnv('ACCOUNT_NETWORK_DEFAULT', 'private-invitations');
});

/** Ann’s group with Ben in it. */
async function createPair() {
  const world = createWorld();
  const [ann, ben] = [await world.newPerson(), await world.newPerson()];
  await ann.create();
  activeValue(await world.add(ann, ben));
  await ann.round();
  await ben.round();
  return { ...world, ann, ben };
}

type Pair = Awaited<ReturnType<typeof createPair>>;

async function makeAdmin({ ann, ben }: Pair) {
  const commitment = (await ann.view()).adminRoles?.adminSetCommitment ?? '';
  const change = [ann.custody(), ann.session, await ben.leafId(), true, commitment] as const;
  activeValue(await ann.driver.changeAdminRole(...change));
  await ann.round();
  await ben.round();
  return change;
}

test('an admin lets guests in, and a removed member reads nothing that comes after', async () => {
  const pair = await createPair();
  const { ann, ben, newPerson, add } = pair;
  const cem = await newPerson();
  await expect(add(ben, cem)).rejects.toThrow('engine:NotAllowed');
  const change = await makeAdmin(pair);
  expect(await ann.driver.changeAdminRole(...change)).toEqual(refused('stale-admin-policy'));

  activeValue(await add(ben, cem));
  for (const each of [ben, cem, ann]) expect(await each.round()).toMatchObject({ state: 'done', phase: 'Active' });
  for (const each of [ann, ben, cem]) activeValue(await each.say(`from ${each.persona}`));
  for (const each of [ann, ben, cem, ann, ben]) await each.round();
  const others = [ann, ben, cem].map((each) => `from ${each.persona}`);
  for (const each of [ann, ben, cem]) {
    expect((await each.heard()).sort()).toEqual(others.filter((text) => !text.endsWith(each.persona)).sort());
  }
  expect((await cem.view()).history.map(({ leaf }) => leaf)).toContain(await ann.leafId());

  activeValue(await ann.driver.removeAdminInvitationMember(ann.custody(), ann.session, await cem.leafId()));
  activeValue(await ann.say('without Cem'));
  for (const each of [ann, cem, ben]) await each.round();
  expect((await ben.heard()).at(-1)).toBe('without Cem');
  expect(await cem.heard()).toHaveLength(2);
  expect((await cem.view()).phase).toEqual({ type: 'Removed' });
  expect(await cem.say('still here?')).toEqual(refused('engine:NotActive'));
});

test('each text goes out once, from however many windows and however often it is sent', async () => {
  const { ann, ben } = await createPair();
  const other = ann.openWindow();
  const both = await Promise.all([
    ann.say('one', id(1)),
    other.driver.send(other.custody(), ann.session, id(2), utf8('two')),
  ]);
  expect(both.map(activeValue).map(({ outcome }) => outcome.type)).toEqual(['Accepted', 'Accepted']);

  // the text is stored, and not confirmed yet
  ann.line.isThere = false;
  expect(await ann.say('three', id(3))).toMatchObject({ state: 'pending', reason: 'witness-unavailable' });
  ann.line.isThere = true;
  for (const text of ['three', 'three']) activeValue(await ann.say(text, id(3)));
  expect(activeValue(await ann.say('three', id(3)))).toMatchObject({ outcome: { type: 'Duplicate' }, outbound: [] });
  expect(await ann.say('another', id(3))).toEqual(refused('replay'));
  await ann.round();
  await ben.round();
  expect((await ben.heard()).sort()).toEqual(['one', 'three', 'two']);
});

test('two admins add a guest each at once, and both guests are in after a few rounds', async () => {
  const pair = await createPair();
  const { ann, ben, newPerson, add } = pair;
  await makeAdmin(pair);
  const [cem, dan] = [await newPerson(), await newPerson()];
  activeValue(await add(ann, cem));
  activeValue(await add(ben, dan));
  for (const each of [ben, ann, ben, ann, cem, dan]) await each.round();
  for (const each of [ann, ben, cem, dan]) expect((await each.view()).members).toHaveLength(4);
  expect(activeValue(await ann.driver.driverState(ann.custody(), ann.session)).packages).toEqual([]);
});

test('a group goes on for weeks with an update each week, and without any it can still be read', async () => {
  const { ann, ben, clock, now } = await createPair();
  activeValue(await ben.say('before'));
  await ben.round();
  await ann.round();
  for (let week = 1; week <= 5; week++) {
    await clock.pass(6 * DAY * 1000);
    // the person vouches for the same device again, so the group has an earlier word for it
    if (week === 4) expect((await ann.vault.renew(ann.custody().vault, ann.identity)).ok).toBe(true);
    activeValue(await ann.driver.update(ann.custody(), ann.session, now() + 7 * DAY, approve));
    await ann.round();
  }
  activeValue(await ann.say('still here'));
  expect(await ann.round()).toMatchObject({ state: 'done', phase: 'Active', delivered: 1 });

  expect(await ben.say('late')).toEqual(refused('expired'));
  expect(await ben.view()).toMatchObject({ updateRequired: true, history: [{ direction: 'sent' }] });
  expect((await ben.vault.renew(ben.custody().vault, ben.identity)).ok).toBe(true);
  await ben.round();
  expect(await ben.say('late')).toEqual(refused('update-required'));
  activeValue(await ben.driver.update(ben.custody(), ben.session, now() + 7 * DAY, approve));
  await ben.round();
  activeValue(await ben.say('here again'));
  await ben.round();
  await ann.round();
  expect(await ann.heard()).toEqual(['before', 'here again']);
  expect(await ben.heard()).toEqual(['still here']);
});

test('a guest who makes it seem that their Welcome never came can be removed all the same', async () => {
  const { ann, ben, box, newPerson, add } = await createPair();
  const cem = await newPerson();
  activeValue(await add(ann, cem));
  const stateOfAnn = async () => activeValue(await ann.driver.driverState(ann.custody(), ann.session));
  for (const { packageId } of (await stateOfAnn()).packages) box.withdrawPackage(packageId);
  for (const each of [ann, cem]) await each.round();
  expect((await cem.view()).phase).toEqual({ type: 'Active' });
  activeValue(await ann.driver.removeAdminInvitationMember(ann.custody(), ann.session, await cem.leafId()));
  activeValue(await ann.say('without Cem'));
  for (const each of [ann, cem, ben]) await each.round();
  expect([await ben.heard(), await cem.heard()]).toEqual([['without Cem'], []]);
  expect(await stateOfAnn()).toMatchObject({ packages: [], outbox: [] });
});

test('a Welcome that its guest can no longer use is given up, and both sides know that the guest has not come in', async () => {
  const { newPerson, add, clock } = createWorld();
  const [ann, ben] = [await newPerson(), await newPerson()];
  await ann.create();
  activeValue(await add(ann, ben));
  expect(await ben.view()).toMatchObject({ phase: { type: 'PendingJoin' }, isInvitationOver: false });
  await clock.pass(6.5 * DAY * 1000);
  const missedByAnn = async () => {
    const { members, missedGuests } = await ann.view();
    return members.map(({ leafId }) => missedGuests.includes(leafId));
  };
  expect(await ann.round()).toMatchObject({ state: 'done', held: 1 });
  expect((await ann.view()).waiting).toBe(1);
  expect(await missedByAnn()).toEqual([false, true]);
  await ann.round();
  expect(activeValue(await ann.driver.driverState(ann.custody(), ann.session))).toMatchObject({
    packages: [],
    outbox: [],
  });
  expect(await missedByAnn()).toEqual([false, true]);
  await ben.round();
  expect(await ben.view()).toMatchObject({ phase: { type: 'PendingJoin' }, isInvitationOver: true });

  const bens = (await ann.view()).members.find(({ own }) => !own)?.leafId ?? '';
  activeValue(await ann.driver.removeAdminInvitationMember(ann.custody(), ann.session, bens));
  await ann.round();
  activeValue(await add(ann, ben));
  for (const each of [ann, ben]) await each.round();
  expect(await missedByAnn()).toEqual([false, false]);
  expect((await ben.view()).phase).toEqual({ type: 'Active' });
});

test('a change that another window made while the person was asked stays, and the signature counts for nothing', async () => {
  const { ann, now } = await createPair();
  const other = ann.openWindow();
  const slow = async () => {
    activeValue(await other.driver.send(other.custody(), ann.session, id(1), utf8('meanwhile')));
    return 'approve' as const;
  };
  const target = { persona: id(1), device: id(2), rendezvous: id(3), leafHome: id(4), expiresAt: now() + DAY };
  expect(await ann.driver.issueAdminInvitation(ann.custody(), ann.session, target, slow)).toEqual(STALE);
  expect((await ann.view()).history.map(({ body }) => fromUtf8(body))).toEqual(['meanwhile']);
  const deny = async () => 'deny' as const;
  expect(await ann.driver.issueAdminInvitation(ann.custody(), ann.session, target, deny)).toEqual(refused('denied'));
  expect(await ann.driver.exportAdminInvitation(ann.custody(), ann.session, id(9))).toEqual(
    refused('invitation-absent'),
  );

  const voids = async () => {
    ann.driver.invalidate();
    return 'approve' as const;
  };
  expect(await ann.driver.issueAdminInvitation(ann.custody(), ann.session, target, voids)).toEqual(STALE);
});

test('an invitation is for one device, from one person, and has one answer', async () => {
  const { ann, ben, newPerson, invite } = await createPair();
  const [cem, dan] = [await newPerson(), await newPerson()];
  const { offer, answer, accepted } = await invite(ann, cem);
  const accept = (who: typeof cem, change: Partial<typeof offer> = {}) =>
    who.driver.acceptAdminInvitation(who.custody(), { ...offer, ...change }, who.agree, approve);
  expect(activeValue(await accept(cem))).toEqual(accepted);
  expect(await accept(dan)).toEqual(refused('wrong-invitation-context'));
  expect(await accept(cem, { expectedInviterPersona: ben.persona })).toEqual(refused('wrong-invitation-context'));
  expect(await accept(cem, { homeBox: id(1) })).toEqual(refused('wrong-invitation-context'));
  expect(await accept(cem, { name: 'x'.repeat(121) })).toEqual(refused('malformed'));
  expect(await cem.say('hello?')).toEqual(refused('not-joined'));

  const act = ann.driver.adminInvitationResponseAction;
  const wrong = { type: 'add', receipt: new Uint8Array(201) } as const;
  expect(await act(ann.custody(), ann.session, ...answer, wrong)).toEqual(refused('invalid-package-route'));
  const last = activeValue(await ann.driver.exportAdminInvitation(ann.custody(), ann.session));
  expect(last.authorization).toEqual(offer.authorization);
});

test('a round speaks for the group as it is, and to its own home server', async () => {
  const { ann, box } = await createPair();
  const { driver, session } = ann;
  const { generation } = await ann.view();
  const { homeBox, installation } = box;
  const expected = { generation, homeBox, installation };
  const tick = { type: 'tick' } as const;
  const cases = [
    [{ ...expected, generation: generation - 1n }, tick, STALE],
    [{ ...expected, homeBox: id(1) }, tick, refused('wrong-box')],
    [{ ...expected, installation: id(1) }, tick, refused('wrong-installation')],
    [expected, { type: 'delivered', records: [id(1)] }, STALE],
    [expected, { type: 'deposit', receipt: new Uint8Array(196) }, refused('engine:ReceiptInvalid')],
  ] as const;
  for (const [given, input, outcome] of cases) {
    expect(await driver.drive(ann.custody(), session, given, input), JSON.stringify(outcome)).toEqual(outcome);
  }
  expect(await driver.confirmTransport(ann.custody(), session, { ...expected, installation: id(1) })).toEqual(
    refused('wrong-installation'),
  );
  expect(await driver.confirmTransport(ann.custody(), session, expected)).toEqual({ state: 'active' });
  expect(await driver.read(ann.custody(), id(1))).toEqual({ state: 'unknown' });
  expect(await driver.confirmTransport(ann.custody(), id(1), expected)).toEqual({ state: 'unknown' });

  // the home server was set up anew: what lies there now is not the group's
  const elsewhere = { ...expected, installation: id(1), mailbox: id(2), envelope: utf8('?') };
  expect(activeValue(await driver.process(ann.custody(), session, elsewhere)).ack).toEqual({ type: 'Keep' });
  expect((await ann.view()).phase).toEqual({ type: 'NeedsRecovery', reason: 'Installation' });
});

test('a copy of the browser only shows what there is, and knows whether another device is an admin', async () => {
  const { ann, ben } = await createPair();
  activeValue(await ann.say('before'));
  for (const { storage } of [ann, ben]) for (const key of storage.keys()) storage.remove(key);
  const phase = { type: 'NeedsRecovery', reason: 'DetectedStateLoss' };
  expect(await ann.view()).toMatchObject({ phase, history: [{ direction: 'sent' }], hasOtherAdmin: false });
  expect(await ben.view()).toMatchObject({ phase, hasOtherAdmin: true });
  expect(await ann.say('after')).toEqual(refused('engine:NotActive'));
});

test('other builds have no private groups', async () => {
  const ann = await createWorld().newPerson();
  await ann.create();
  vi.stubEnv('MLS_INVITATION_PROFILE', 'disabled');
  const options = { name: 'Garden', homeBox: id(1), installation: id(2), expiresAt: 2_000_000_000 };
  expect(await ann.driver.create(ann.custody(), options, approve)).toEqual(refused('experimental-disabled'));
  expect(await ann.driver.read(ann.custody(), ann.session)).toEqual(refused('experimental-disabled'));
});

test('the longest history gives way when there is no room left', async () => {
  const { newPerson } = createWorld();
  let isFull = false;
  const ann = await newPerson((store) => ({
    ...store,
    withPersona: (persona, work) =>
      store.withPersona(persona, (handle) =>
        work({
          ...handle,
          async write(revision, record, marker) {
            const { length } = JSON.stringify(record.staged);
            if (isFull && length > 60_000) throw new PersonaStorageError('full');
            return handle.write(revision, record, marker);
          },
        }),
      ),
  }));
  await ann.create();
  for (let count = 0; count < 8; count++) activeValue(await ann.say(String(count).repeat(2000)));
  isFull = true;
  activeValue(await ann.say('the last one'));
  const { history } = await ann.view();
  expect(history.length).toBeLessThan(9);
  expect(history.at(-1)?.body).toEqual(utf8('the last one'));
});

/** What a person's device has stored of the group, for a program that keeps none of the rules. */
async function storedBy({ coordinator, persona, session: id, custody }: Pair['ann']) {
  const read = async (view: PersonaView) => {
    const { generation, snapshot } = (await view.readSession(id)) ?? {};
    return generation && snapshot ? { id, generation, plaintext: snapshot.slice() } : null;
  };
  const found = await coordinator.transact(persona, read, custody().current);
  return { stored: found.state === 'active' ? found.value : null };
}

test('a person reads whose change may have led the others elsewhere, also when an admin has removed its author', async () => {
  const { ann, ben, newPerson, add, box, now } = await createPair();
  const cem = await newPerson();
  activeValue(await add(ann, cem));
  for (const each of [ann, cem, ben]) await each.round();

  await forgeTexts(await storedBy(cem), { box }, [[100n, 'written before']]);
  await forgeCommit(await storedBy(ben), { box, now: now() }, { leftOut: keysFor(await storedBy(ann)) });
  for (const each of [ann, cem]) await each.round();
  expect(await ann.heard()).toEqual(['written before']);
  expect((await ann.view()).possibleSplit).toEqual({ by: ben.persona, unheard: [ben.persona, cem.persona] });
  expect((await cem.view()).possibleSplit).toBeNull();
  activeValue(await ann.driver.removeAdminInvitationMember(ann.custody(), ann.session, await ben.leafId()));
  for (const each of [ann, cem]) await each.round();
  expect((await ann.view()).possibleSplit).toEqual({ by: ben.persona, unheard: [cem.persona] });
  expect((await cem.view()).possibleSplit).toEqual({ by: ann.persona, unheard: [ann.persona] });
});

test('a text that is longer than people write keeps no older words out of the history', async () => {
  const { ann, ben } = await createPair();
  const longest = '字'.repeat(4096);
  for (const text of ['before', longest, `${longest}.`, 'x'.repeat(999_000), 'after']) activeValue(await ann.say(text));
  await ann.round();
  await ben.round();
  expect(await ben.heard()).toEqual(['before', longest, 'too long', 'too long', 'after']);
});
