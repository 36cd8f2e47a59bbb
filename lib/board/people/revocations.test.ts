import { expect, test } from 'vitest';
import { runAttempt } from '../../flow/attempt.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { createKeeperDevice } from '../keeper/keeper-fixture.ts';
import { createKeeperTurns } from '../keeper/keeper-turn.ts';
import { createRelayPace } from '../relays/budget.ts';
import { A, B, createSending } from '../send/send-fixture.ts';
import { ensureCurrentCertificate, ensureSenderInstallation } from '../session/installation.ts';
import { NO_OTHER_EPOCHS } from '../session/session-fixture.ts';
import { createMember, NOW } from '../wire/wire-fixture.ts';
import { receiveRevocation } from './receive-revocation.ts';
import { listPersonDeviceRevocations, revokePersonDevice } from './revocations.ts';
import { findSecurityChange } from './security-change.ts';
import { createRevocationStep } from './send-revocations.ts';

/** Ben has lost his laptop, and takes it back from this phone. */
async function createBen() {
  const phone = await createSending([A, B], { personByte: 5, deviceByte: 6 });
  const laptop = await createMember(0, 5, 7);
  const { clock, database, lines, member } = phone;
  const session = await phone.open();
  let asked = 0;
  const signEventOf = async (event: Parameters<typeof signEvent>[0]) => {
    asked += 1;
    return signEvent(event, member.personKey);
  };
  const signer = { pubkey: member.person, signEvent: signEventOf } as never;
  const person = { pubkey: member.person, current: () => true, signal: session.signal, signer };
  await ensureSenderInstallation(session, member.person);
  await ensureCurrentCertificate(session, { person: member.person, now: NOW, epochs: NO_OTHER_EPOCHS });
  const step = createRevocationStep({
    session,
    person,
    relays: lines,
    epochs: NO_OTHER_EPOCHS,
    clock,
    pace: createRelayPace(clock),
  });
  return {
    ...phone,
    laptop,
    asked: () => asked,
    tell: () => step(session.signal),
    revoke: (credential: NostrEvent) =>
      runAttempt(person, (attempt) => revokePersonDevice(attempt, { database, person, clock }, credential)),
  };
}

test('a lost device is taken back with one question to the signer, and each relay of the board hears of it once', async () => {
  const { revoke, laptop, asked, tell, relay, database, member } = await createBen();
  expect(await tell()).toBeUndefined();
  const revoked = await revoke(laptop.cred);
  expect(revoked).toMatchObject({ device: laptop.device });
  expect(await revoke(laptop.cred)).toEqual(revoked);
  expect(asked()).toBe(1);
  expect(await listPersonDeviceRevocations(database, member.person)).toEqual([revoked]);
  const { cred: ofSomebodyElse } = await createMember(0, 8, 9);
  await expect(revoke(ofSomebodyElse)).rejects.toThrow('no authenticated person credential');

  await tell();
  await tell();
  expect([relay(A).offered.length, relay(B).offered.length]).toEqual([1, 1]);
});

test('the keeper’s device changes the key for a lost device, once a day at most', async () => {
  const ben = await createBen();
  await ben.revoke(ben.laptop.cred);
  await ben.tell();
  const [event] = ben.relay(A).offered as [NostrEvent];

  const ann = await createKeeperDevice();
  const { session, needs } = await ann.open();
  await ensureSenderInstallation(session, ann.member.person);
  const turn = createKeeperTurns({ ...needs, epochs: NO_OTHER_EPOCHS });
  const find = () => turn(findSecurityChange);
  const hear = () => receiveRevocation({ session, clock: ann.clock }, event, { epoch: 0, relay: A });
  expect(await find()).toBeNull();
  expect([await hear(), await hear()]).toEqual([{ status: 'stored' }, { status: 'duplicate' }]);
  expect(await find()).toEqual({ kind: 'replace-link', security: true });

  const builtAt = Math.floor(ann.clock.nowMs() / 1000);
  const earlier = {
    boardId: session.boardId,
    epoch: 1,
    intentId: 'i',
    phase: 'adopted',
    builtAt,
    plan: { security: true },
  };
  await turn(({ rows }) => rows.put('keeperRekeys', earlier as never));
  expect(await find()).toBeNull();
});
