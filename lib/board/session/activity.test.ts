import { describe, expect, test } from 'vitest';
import { issuePersonCredential, localIdentity } from '../../session/kit.ts';
import type { BoardHold, EpochWatch } from '../ports.ts';
import { AUTHORITY } from '../record/record-fixture.ts';
import type { BoardCounters, BoardRow } from '../store/board-rows.ts';
import { BOARD, NOW } from '../wire/wire-fixture.ts';
import { ACTIVITY_STORES, type ActivityAllowances, inspectBoardActivity } from './activity.ts';
import { ensureCurrentCertificate, ensureSenderInstallation } from './installation.ts';
import { createMemberDevice, NO_OTHER_EPOCHS } from './session-fixture.ts';

const GRACE = { relays: ['wss://old.example/'], servers: [], until: NOW + 100 };

/** Ben's device on Ann's board, with something about it changed behind the session's back. */
async function createSender(changed: {
  readonly counters?: Partial<BoardCounters>;
  readonly board?: Partial<BoardRow>;
}) {
  const device = await createMemberDevice(4, 5);
  const { person } = device.member;
  const first = await device.open();
  const installation = await ensureSenderInstallation(first, person);
  await first.close();
  await device.rows(async (rows) => {
    await rows.put('counters', { ...((await rows.get('counters')) as BoardCounters), ...changed.counters });
    await rows.put('boards', { ...((await rows.get('boards')) as BoardRow), ...changed.board });
  });
  const session = await device.open();
  const inspect = (epochs: EpochWatch = NO_OTHER_EPOCHS, allow: ActivityAllowances = {}, now = NOW + 60) =>
    session.turn(ACTIVITY_STORES, (turn) => inspectBoardActivity(turn, { person, now, epochs, allow }));
  return { ...device, person, session, installation, inspect };
}

test('a device that came by a link has all that it takes to send', async () => {
  const { inspect, installation, person, device, member, session } = await createSender({});
  const activity = await inspect();
  expect(activity).toMatchObject({
    boardId: BOARD,
    installationId: installation,
    person,
    device,
    authority: AUTHORITY,
    epoch: 0,
    epochKeys: member.epoch,
    roomId: member.epoch.id,
    relays: ['wss://relay.example/'],
    credential: member.cred,
    certificate: member.cert,
  });
  expect(await ensureSenderInstallation(session, person)).toBe(installation);
});

test('relays that were left are written for a while', async () => {
  const device = await createMemberDevice(1, 2, { grace: GRACE });
  const { person } = device.member;
  const session = await device.open();
  await ensureSenderInstallation(session, person);
  const inspect = (now: number) =>
    session.turn(ACTIVITY_STORES, (turn) => inspectBoardActivity(turn, { person, now, epochs: NO_OTHER_EPOCHS }));
  expect((await inspect(NOW + 99)).relays).toEqual(['wss://relay.example/', 'wss://old.example/']);
  expect((await inspect(NOW + 100)).relays).toEqual(['wss://relay.example/']);
  await session.turn(['relays'], ({ rows }) => rows.delete('relays', 'wss://old.example/'));
  await expect(inspect(NOW + 99)).rejects.toThrow('relay policy is not installed');
});

describe('nothing is sent', () => {
  const entry = { epoch: 0, recordId: '', status: 'pending' } as const;
  test.each<[string, Parameters<typeof createSender>[0], string, ActivityAllowances?]>([
    ['from a held device', { counters: { writerHold: 'voided-last-id' } }, 'board writer held', { writerHold: true }],
    ['on the way to a new key', { counters: { epochEntry: entry } }, 'entering a new epoch'],
    ['during a repair', { counters: { repairPending: true } }, 'held by installation or epoch policy'],
    ['for a board that lies here alone', { board: { localOnly: true } }, 'held by installation or epoch policy'],
    ['for a board of somebody else', { board: { joinedPerson: AUTHORITY } }, 'held by installation or epoch policy'],
    ['of another state of the board', { counters: { receiverGeneration: 2 } }, 'held by installation'],
  ])('%s', async (_what, changed, reason, allow) => {
    const { inspect } = await createSender(changed);
    await expect(inspect(NO_OTHER_EPOCHS, allow)).rejects.toThrow(reason);
  });

  test('while others are in a later epoch', async () => {
    const { inspect } = await createSender({});
    const hold: BoardHold = { reason: 'later-epoch' };
    const epochs: EpochWatch = { ...NO_OTHER_EPOCHS, hold: async (_turn, how) => (how?.isMoving ? null : hold) };
    await expect(inspect(epochs)).rejects.toThrow(expect.objectContaining({ name: 'BoardHeldError', hold }));
    await inspect(epochs, { epochTransition: true });
  });

  test('after the person’s word for the device has run out', async () => {
    const { inspect } = await createSender({});
    await expect(inspect(NO_OTHER_EPOCHS, {}, NOW + 31 * 24 * 60 * 60)).rejects.toThrow('expired or invalid');
  });
});

test('the keeper goes on writing while they remove a member', async () => {
  const { inspect } = await createSender({ counters: { keeperRekeyHold: { epoch: 1, intentId: 'a', keep: [] } } });
  expect(await inspect()).toMatchObject({ epoch: 0 });
});

describe('a certificate for the key with which a device signs here', () => {
  const needs = (person: string, now: number) => ({ person, now, epochs: NO_OTHER_EPOCHS });

  test('is made anew when the person has approved the device anew', async () => {
    const { session, person, member, device, rows, inspect } = await createSender({});
    expect(await ensureCurrentCertificate(session, needs(person, NOW + 60))).toEqual(member.cert);
    const identity = localIdentity(member.personKey);
    const credential = await issuePersonCredential({ identity, devicePubkey: device, now: NOW + 70 });
    await rows((own) => own.device.put({ id: `identity:credential:${person}:${device}`, credential }));
    await expect(inspect()).rejects.toThrow('certificate is absent');
    const [one, other] = await Promise.all(
      [1, 2].map(() => ensureCurrentCertificate(session, needs(person, NOW + 80))),
    );
    expect(one).toEqual(other);
    expect(one?.created_at).toBe(NOW + 80);
    expect(await inspect(NO_OTHER_EPOCHS, {}, NOW + 81)).toMatchObject({ credential, certificate: one });
  });

  test('is made anew when it dates from a clock that was ahead: nobody would take what comes with it', async () => {
    const { session, person, member, rows } = await createSender({ counters: { lastSignedAt: NOW + 9_000 } });
    const ahead = { ...member.cert, created_at: NOW + 9_000 };
    const row = { boardId: BOARD, epoch: 0, credentialId: member.cred.id, credential: ahead };
    await rows((own) => own.put('certs', row));
    const made = await ensureCurrentCertificate(session, needs(person, NOW + 60));
    expect(made.created_at).toBe(NOW + 60);
    expect(await rows((own) => own.get('counters'))).toMatchObject({ lastSignedAt: NOW + 60 });
  });
});
