import { expect, test } from 'vitest';
import { parseEpochInvitationLink } from '../../session/kit.ts';
import { currentInviteLink } from '../keeper/invitation.ts';
import { A, B, createKeeperDevice } from '../keeper/keeper-fixture.ts';
import { createOther } from '../receive/receive-fixture.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import { recordBody } from '../record/record-fixture.ts';
import { NOW } from '../wire/wire-fixture.ts';
import { buildBoardPeople, countRefusedChanges, inspectBoardPeople } from './people.ts';

const person = (letter: string) => letter.repeat(64);

test('members are listed as they came, the reader and the keeper first', () => {
  const [you, keeper, listed, guest, before] = ['5', '4', '3', '2', '1'].map(person) as [
    string,
    string,
    string,
    string,
    string,
  ];
  const heard = (participant: string, device: string, firstReceived: number, latestSubKeyEpoch = 0) => ({
    participant,
    device: person(device),
    latestSubKeyEpoch,
    firstReceived,
    lastSeen: firstReceived + 5,
  });
  const members = [keeper, listed].map((p, at) => ({ p, since: NOW + at, via: 'link' as const }));
  const known = [heard(guest, 'a', NOW), heard(guest, 'b', NOW - 9), heard(before, 'c', NOW, 3), heard(you, 'd', NOW)];
  const { people } = buildBoardPeople(recordBody(keeper, { members, keep: ['a'.repeat(16)] }), known, {
    person: you,
    device: person('e'),
  });
  expect(
    people.map((each) => [each.person, each.isListed, each.isCarried, each.since, each.lastSeen, each.devices]),
  ).toEqual([
    [you, false, false, NOW, NOW + 5, 2],
    [keeper, true, false, NOW, null, 1],
    [guest, false, true, NOW - 9, NOW + 5, 2],
    [listed, true, false, NOW + 1, null, 1],
  ]);
});

test('a member who writes is listed on the board, and changes that no relay takes are counted', async () => {
  const { open, member, rows } = await createKeeperDevice();
  const { session, receive } = await open();
  const ben = await createOther(21);
  await receive(ben.write('ben', 1, NOW + 10));
  expect(await inspectBoardPeople(session, member.person)).toMatchObject({
    isKeeper: true,
    people: [
      { person: member.person, isYou: true, isKeeper: true },
      { person: ben.member.person, isListed: false },
    ],
  });
  expect(await inspectBoardPeople(session, member.person)).toMatchObject({ mayLackPeople: false });
  await rows(async (all) => {
    const keeper = await all.get('keeper');
    if (keeper) await all.put('keeper', { ...keeper, recovery: { epoch: 0, manifestId: 'ab', removed: [] } });
  });
  expect(await inspectBoardPeople(session, member.person)).toMatchObject({ mayLackPeople: true });
  await expect(inspectBoardPeople(session, ben.member.person)).rejects.toThrow('own person and device');

  await session.dispatch({ type: 'addColumn', name: 'To do' });
  const refuse = (refusedBy: readonly string[]) =>
    rows(async (all) => {
      const [entry] = await all.outbox.all();
      if (!entry) throw new Error('Nothing waits');
      await all.outbox.put({ ...entry, batchId: 'b' });
      const { boardId, bytes: mergedBytes } = entry;
      await all.put('batches', {
        boardId,
        epoch: 0,
        batchId: 'b',
        entryIds: [entry.id],
        mergedBytes,
        k: [0],
        variants: {},
        refusedBy,
      });
    });
  await refuse([A]);
  expect(await countRefusedChanges(session, member.person)).toBe(0);
  await refuse([A, B]);
  expect(await countRefusedChanges(session, member.person)).toBe(1);
});

test('the link of a board that has moved leads to where it is', async () => {
  const { rows } = await createKeeperDevice();
  const invite = await rows(async (all) => {
    const [records, epoch] = [await all.get('records', 0), await all.get('epochs', 0)];
    return (records && epoch && readCurrentRecord(records, epoch)?.body.invite) ?? '';
  });
  const link = currentInviteLink({ invite, relays: ['wss://c.example/'] });
  const [before, now] = [invite, link].map(parseEpochInvitationLink);
  expect(now?.invitation).toEqual(before?.invitation);
  expect([before?.relays, now?.relays]).toEqual([[A, B], ['wss://c.example/']]);
});
