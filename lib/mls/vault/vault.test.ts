/*
 * Drives the vault through windows opened by a shared fixture: a device is made, replaced, renewed
 * and revoked, permissions come and go, a group asks about its device, and a damaged record is
 * fenced. Outcomes are read both from the returned results and from the stored record. Nearly
 * every call takes a new context, because one taken before a change or before the window reopens
 * is answered with `stale`. Where a test opens two windows, both work on the same stored record.
 */
import { expect, test, vi } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { device, person, repeated } from '../formats/formats-fixture.ts';
import type { RoomDevice } from './vault.ts';
import { createVaults, identity, ORIGIN, T } from './vault-fixture.ts';
import type { SigningScope } from './vault-record.ts';

const DAY = 24 * 60 * 60;
/**
 * Also serves below as a well-formed key that is neither the device nor its current credential.
 */
const homeBox = toHex(repeated(9));
/**
 * The method is the one that `checkRoomDevice` looks for, so approving this scope is what lets
 * that check pass for `homeBox`.
 */
const scopeFor = (ofDevice: string): SigningScope => ({
  principal: ORIGIN,
  persona: person,
  device: ofDevice,
  homeBox,
  method: 'signLeafBindingV1/1',
});
const refused = (refusal: string) => ({ ok: false, refusal });

test('a device is made once, and replaced only by a caller who has seen it', async () => {
  const { openWindow, record } = await createVaults({ isEnrolled: false });
  const { vault, context } = openWindow();
  expect(await vault.overview(context())).toEqual({ ok: true, value: null });
  const signEvent = vi.fn(identity.signEvent);
  const signer = { pubkey: person, signEvent };
  // A signer whose key is not the persona's is refused before anything is stored: the next call
  // still enrols without `replace`.
  expect(await vault.enrol(context(), { ...signer, pubkey: device })).toEqual(refused('unauthorised'));

  const first = await vault.enrol(context(), signer);
  if (!first.ok) throw new Error(first.refusal);
  expect(await vault.overview(context())).toEqual({
    ok: true,
    value: { device: first.value, approved: [], revoked: false, isValidNow: true },
  });
  // This permission names the first device. The empty `approved` further down therefore shows that
  // a replacement does not inherit it.
  await vault.approve(context(), scopeFor(first.value.device));
  // Forgets the calls made during the successful enrolment, so that the count below concerns the
  // two refusals alone.
  signEvent.mockClear();
  expect(await vault.enrol(context(), signer)).toEqual(refused('unauthorised'));
  // `replace` is not enough: the caller must also name the device that is there now. Naming
  // another one means that the caller's view is out of date.
  expect(await vault.enrol(context(), signer, { replace: true, expectedDevice: device })).toEqual(refused('stale'));
  expect(signEvent).not.toHaveBeenCalled();

  // Kept in a variable because the replacement itself ends the context with which it was asked
  // for.
  const before = context();
  const second = await vault.enrol(before, signer, { replace: true, expectedDevice: first.value.device });
  expect(second).toMatchObject({ ok: true, value: { persona: person } });
  expect(before.current()).toBe(false);
  expect(await record()).toMatchObject({
    retired: [first.value.device],
    policy: { approved: [], revoked: [first.value.credentialId] },
  });

  // Without `expectedDevice` the call still gets as far as the signer. Its rejection comes back as
  // a `denied` result, not as a thrown error.
  signEvent.mockRejectedValueOnce(new Error('The person said no.'));
  expect(await vault.enrol(context(), signer, { replace: true })).toEqual(refused('denied'));
});

test('the same device goes on after the person has vouched for it again, also once their word has run out', async () => {
  const { openWindow, record, world, credential } = await createVaults();
  const { vault, context } = openWindow();
  await vault.approve(context(), scopeFor(device));
  // Day 25 renews while the credential is still valid. Day 35 skips the renewal and lives on the
  // one from day 25. By day 90, 65 days after that, the credential has run out, yet renewing still
  // works.
  for (const days of [25, 35, 90]) {
    world.now = T + days * DAY;
    const isOver = days === 90;
    expect((await vault.credential(context())).ok).toBe(!isOver);
    if (days !== 35) expect(await vault.renew(context(), identity)).toMatchObject({ ok: true, value: { device } });
    expect(await vault.credential(context())).toMatchObject({ ok: true, value: { device: { device } } });
  }
  // Renewal changes the credential but not the device's key, so a permission tied to that key
  // stays and nothing is revoked.
  expect((await record())?.policy).toEqual({ approved: [scopeFor(device)], revoked: [] });
  expect((await record())?.device.credentialId).not.toBe(credential.id);
});

test('a revoked device signs nothing more, and cannot be renewed', async () => {
  const { openWindow, credential } = await createVaults();
  const [one, other] = [openWindow(), openWindow()];
  const seen = other.context();
  // while one window asks the signer, the person revokes the device in the other
  const slow = {
    pubkey: person,
    signEvent: async (event: Parameters<typeof identity.signEvent>[0]) => {
      expect(await other.vault.revokeCredential(seen, credential.id)).toEqual({ ok: true });
      return identity.signEvent(event);
    },
  };
  // The record changed while the signature was being made, so the renewal is not stored. Asked
  // again with a new context, the vault finds the revocation itself and says `revoked`.
  expect(await one.vault.renew(one.context(), slow)).toEqual(refused('stale'));
  expect(await one.vault.renew(one.context(), identity)).toEqual(refused('revoked'));
  expect(await one.vault.credential(one.context())).toEqual(refused('revoked'));
  // `overview` does not demand a usable device, unlike `credential`, so a revoked one can still be
  // shown.
  expect(await one.vault.overview(one.context())).toMatchObject({ ok: true, value: { revoked: true } });
  expect(await one.vault.revokeCredential(one.context(), 'x')).toEqual(refused('malformed'));
});

test('a permission is for one device and one party, and ends in every window', async () => {
  const { openWindow, record } = await createVaults();
  const [one, other] = [openWindow(), openWindow()];
  const scope = scopeFor(device);
  // Approving twice succeeds both times but stores the scope once.
  for (let times = 0; times < 2; times++) expect((await one.vault.approve(one.context(), scope)).ok).toBe(true);
  expect((await record())?.policy.approved).toEqual([scope]);
  // A different device makes the scope `unauthorised`, whereas a different principal, below, makes
  // it `malformed`.
  expect(await one.vault.approve(one.context(), scopeFor(homeBox))).toEqual(refused('unauthorised'));
  const elsewhere = { ...scope, principal: 'https://other.example' };
  expect(await one.vault.approve(one.context(), elsewhere)).toEqual(refused('malformed'));

  // Taken before the withdrawal, so the other window must notice the change. A new context is all
  // it needs to go on.
  const inOther = other.context();
  expect((await one.vault.withdraw(one.context(), scope)).ok).toBe(true);
  expect((await record())?.policy.approved).toEqual([]);
  expect(await other.vault.overview(inOther)).toEqual(refused('stale'));
  expect((await other.vault.overview(other.context())).ok).toBe(true);
});

test('a group is told whether its device still signs here', async () => {
  const { openWindow, credential, coordinator } = await createVaults();
  const { vault, context, reopen } = openWindow();
  await vault.approve(context(), scopeFor(device));
  // `checkRoomDevice` needs a turn of the persona, which `transact` supplies. The guard given to
  // `transact` always agrees, so a `stale` answer comes from the vault. If no turn is granted the
  // helper returns false, which equals none of the expected results.
  const check = async (expected: RoomDevice, given = context()) => {
    const always = () => true;
    const done = await coordinator.transact(person, (turn) => vault.checkRoomDevice(turn, given, expected), always);
    return done.state === 'active' && done.value;
  };
  const own = { device, credentialId: credential.id };
  // No home box is named, so no permission is needed. The result also has `value: undefined`,
  // which `toEqual` ignores.
  expect(await check(own)).toEqual({ ok: true });
  expect(await check({ ...own, homeBox })).toEqual({ ok: true });
  expect(await check({ ...own, homeBox: device })).toEqual(refused('unauthorised'));
  expect(await check({ ...own, device: homeBox })).toEqual(refused('stale'));
  // a credential from before the person has vouched for this device again
  expect(await check({ ...own, credentialId: homeBox })).toEqual({ ok: true });
  // Revokes only the earlier credential. The device's own stays usable, so the refusal comes from
  // the check of the id that the group holds.
  await vault.revokeCredential(context(), homeBox);
  expect(await check({ ...own, credentialId: homeBox })).toEqual(refused('revoked'));
  const before = context();
  reopen();
  expect(await check(own, before)).toEqual(refused('stale'));
});

test('a damaged vault is fenced, and one whose witness is away waits', async () => {
  const { openWindow, world, keep, coordinator } = await createVaults();
  const { vault, context } = openWindow();
  world.isWitnessThere = false;
  expect(await vault.overview(context())).toEqual(refused('witness-pending'));
  world.isWitnessThere = true;
  expect((await vault.overview(context())).ok).toBe(true);
  // One digit short of a key: this is a caller's mistake, so the promise rejects instead of giving
  // a refusal.
  await expect(vault.clear(context(), 'a'.repeat(63))).rejects.toThrow('Reopen the installation before clearing it.');

  // A device that is both current and retired contradicts itself. Reading the record finds this
  // and fences the persona in the coordinator too.
  await keep({ retired: [device] });
  expect(await vault.overview(context())).toEqual(refused('restore-fenced'));
  expect(await coordinator.status(person)).toMatchObject({ state: 'fenced', reason: 'invalid-vault' });
});
