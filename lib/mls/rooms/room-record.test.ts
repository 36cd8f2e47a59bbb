import { expect, test } from 'vitest';
import { utf8 } from '../../crypto/bytes.ts';
import type { Capability, GroupMember, OutboxRecord } from '../engine/types.ts';
import { commitIn, followAdds, type PendingAdd, proposeAdds } from './pending-adds.ts';
import {
  appendRoomHistory,
  encodeRoomRecord,
  type MlsRoomRecord,
  messagesOf,
  type RoomMessage,
  readRoomRecord,
  withIssued,
  withNewcomer,
} from './room-record.ts';

const id = (number: number) => number.toString(16).padStart(64, '0');
const binding = { credentialId: id(1), device: id(2), homeBox: id(3), installation: id(4), rendezvousKey: id(5) };
const invitation = {
  groupId: id(6),
  groupInstallation: id(4),
  hostInstallation: id(7),
  localAnchor: id(8),
  adminSetCommitment: id(9),
};
const record: MlsRoomRecord = {
  version: 1,
  session: id(10),
  generation: '9',
  name: 'Garden',
  binding,
  history: [],
  profile: 'InvitationAdmins2',
  invitation,
};
const message = (number: number, text: string): RoomMessage => {
  return { id: `sent:${id(number)}`, direction: 'sent', leaf: id(1), epoch: 3n, body: utf8(text) };
};

const infoOf = (number: number): Capability['info'] => ({
  identity: id(1),
  device: id(number),
  credentialId: id(number),
  bindingExpiresAt: 100,
  credentialExpiresAt: 200,
  route: { packageId: id(number), welcomeMailbox: id(number), homeBox: id(3), leafId: id(number), expiresAt: 90 },
});

function commitAt(epoch: bigint, attempt = 0) {
  const destination = { type: 'CommitSlot', epoch, attempt, homeBox: id(3) } as const;
  const sent: OutboxRecord = { recordId: id(20), mailbox: id(21), envelope: utf8(`${epoch} ${attempt}`), destination };
  const commit = commitIn([sent]);
  if (!commit) throw new Error('This is no commit.');
  return commit;
}

test('a newcomer is no author of earlier messages, even under the leaf id of a former member', () => {
  const before = { ...message(1, 'from Cem'), leaf: id(30) };
  const said = appendRoomHistory(appendRoomHistory(record, before), message(2, 'from Ann'));
  const [cems, anns] = messagesOf(withNewcomer(said, id(30)));
  expect(cems?.leaf).not.toBe(id(30));
  expect([cems, anns]).toEqual([{ ...before, leaf: cems?.leaf }, message(2, 'from Ann')]);
});

test('the newest messages stay, as many as there is room for', () => {
  let kept = record;
  for (let number = 1; number <= 600; number++) kept = appendRoomHistory(kept, message(number, `${number}`));
  expect(messagesOf(kept)).toHaveLength(512);
  expect(messagesOf(kept).at(-1)).toEqual(message(600, '600'));
  expect(appendRoomHistory(kept, message(600, '600'))).toBe(kept);
  expect(() => appendRoomHistory(kept, message(600, 'another'))).toThrow('replay');

  const half = 'x'.repeat(1_048_576 / 2);
  for (const number of [601, 602]) kept = appendRoomHistory(kept, message(number, half));
  expect(kept.history).toHaveLength(2);
  expect(readRoomRecord(encodeRoomRecord(kept), record.session)).toEqual(kept);
  expect(messagesOf(appendRoomHistory(kept, message(603, '.'))).map(({ body }) => body.length)).toEqual([524_288, 1]);
});

test('a member who writes without end pushes only their own words out', () => {
  const by = (leaf: number, number: number, text: string) => ({ ...message(number, text), leaf: id(leaf) });
  for (const [count, text] of [
    [600, 'x'],
    [100, 'x'.repeat(12_000)],
  ] as const) {
    let kept = appendRoomHistory(record, by(1, 1, 'The door code is 4711'));
    for (let number = 2; number <= count; number++) kept = appendRoomHistory(kept, by(2, number, text));
    kept = appendRoomHistory(kept, by(3, 601, 'Thank you'));
    const [first, ...others] = messagesOf(kept);
    expect([first, others.at(-1)]).toEqual([by(1, 1, 'The door code is 4711'), by(3, 601, 'Thank you')]);
    expect(others.at(-2)).toEqual(by(2, count, text));
  }
});

test('two people who talk lose what is oldest, however much each of them has written', () => {
  let kept = record;
  for (let number = 1; number <= 900; number++) {
    kept = appendRoomHistory(kept, { ...message(number, 'x'), leaf: id(number % 3 === 0 ? 1 : 2) });
  }
  expect(messagesOf(kept)[0]?.id).toBe(message(389, 'x').id);
});

test('invitations that have run out give way to new ones', () => {
  let kept = record;
  for (let number = 1; number <= 70; number++) kept = withIssued(kept, id(number), (each) => each !== id(number - 1));
  expect(kept.invitation?.issued).toEqual([id(70)]);
  for (let number = 71; number <= 200; number++) kept = withIssued(kept, id(number), () => true);
  expect(kept.invitation?.issued).toHaveLength(64);
  expect(readRoomRecord(encodeRoomRecord(kept), record.session)).toEqual(kept);
});

test('newcomers who were seen in the group give way to new ones, and those who wait do not', () => {
  const session = { generation: 9n, members: [] as GroupMember[] };
  let adds: readonly PendingAdd[] = [];
  for (let number = 1; number <= 70; number++) {
    adds = proposeAdds(adds, [infoOf(number)], commitAt(BigInt(number)), 8n);
    const { identity, device, bindingExpiresAt, route } = infoOf(number);
    const member = { identity, device, bindingExpiresAt, leafId: route.leafId, homeBox: id(3) };
    session.members = [{ ...member, own: false, pending: true }];
    const accepted = { type: 'CommitAccepted', kind: 'Add', epoch: BigInt(number) + 1n } as const;
    adds = followAdds(adds, { events: [accepted], outbound: [] }, session, utf8('first in its slot'));
  }
  expect(adds.map(({ device }) => device)).toEqual(Array.from({ length: 64 }, (_, at) => id(at + 7)));
  expect(adds.every(({ readback }) => readback?.kind === 'proposal-committed')).toBe(true);
  expect(readRoomRecord(encodeRoomRecord({ ...record, pendingAdds: adds }), record.session)?.pendingAdds).toEqual(adds);

  const waiting = Array.from({ length: 64 }, (_, at) => infoOf(at + 100));
  const all = proposeAdds(adds, waiting, commitAt(80n), 8n);
  expect(all.map(({ device }) => device)).toEqual(waiting.map(({ device }) => device));
  expect(() => proposeAdds(all, [infoOf(300)], commitAt(81n), 8n)).toThrow('pending-add-full');
});

test('a proposal follows its commit to another attempt and to the next epoch, and ends with it', () => {
  const session = { generation: 9n, members: [] };
  const [add] = proposeAdds([], [infoOf(1)], commitAt(5n), 7n);
  if (!add) throw new Error('Nobody was proposed.');
  const moved = { type: 'CommitRedeposited', slot: id(21), attempt: 1 } as const;
  const [carried] = followAdds([add], { events: [moved], outbound: [commitAt(5n, 1)] }, session, null);
  expect(carried).toMatchObject({ proposal: add.proposal, carrier: { attempt: 1 } });
  if (!carried) return;
  const remade = { type: 'CommitRemade', kind: 'Add', epoch: 6n } as const;
  const [again] = followAdds([carried], { events: [remade], outbound: [commitAt(6n)] }, session, utf8('Ben was first'));
  expect(again?.proposal).toMatchObject({ epoch: '6', attempt: 0, generation: '9' });
  expect(again).not.toHaveProperty('carrier');
  const dropped = { type: 'CommitDropped', kind: 'Add', leafIds: [id(1)] } as const;
  expect(followAdds([carried], { events: [dropped], outbound: [] }, session, null)).toEqual([]);
});

test('a record is whole, or it is none', () => {
  const [add] = proposeAdds([], [infoOf(1)], commitAt(5n), 7n);
  const carrier = { attempt: 1, envelopeHash: id(1), mailbox: id(21), recordId: id(22) };
  const join = { adderRz: id(1), counter: '0', expiresAt: 0, introductionBox: id(1), operation: id(1) };
  const sent = { id: `sent:${id(1)}`, direction: 'sent', leaf: id(1), epoch: '3', body: 'ff' };
  const unbound = { ...binding, installation: null };
  const good: object[] = [
    record,
    { ...record, binding: unbound, join },
    { ...record, history: [sent], pendingAdds: [{ ...add, carrier }], packages: [] },
    { ...record, profile: undefined, invitation: undefined, keeper: id(1) },
  ];
  const bad: object[] = [
    { ...record, more: 1 },
    { ...record, session: id(11) },
    { ...record, generation: '09' },
    { ...record, generation: String(2n ** 63n) },
    { ...record, name: 'x'.repeat(121) },
    { ...record, keeper: null },
    { ...record, binding: unbound },
    { ...record, invitation: undefined },
    { ...record, profile: 'Invitation1' },
    { ...record, invitation: { ...invitation, issued: [id(1), id(1)] } },
    { ...record, history: [sent, sent] },
    { ...record, history: [{ ...sent, direction: 'received' }] },
    { ...record, history: [{ ...sent, body: 'FF' }] },
    { ...record, pendingAdds: [add, add] },
    { ...record, pendingAdds: [add], generation: '6' },
    { ...record, pendingAdds: [{ ...add, carrier: { ...carrier, attempt: 0 } }] },
    {
      ...record,
      pendingAdds: [{ ...add, readback: { kind: 'current-observed', envelopeHash: id(1), generation: '7' } }],
    },
    { ...record, binding: { ...binding, homeBox: id(30) }, pendingAdds: [add] },
  ];
  const read = (value: object) => readRoomRecord(utf8(JSON.stringify(value)), record.session);
  for (const each of good) expect(read(each), JSON.stringify(each)).toEqual(JSON.parse(JSON.stringify(each)));
  for (const each of bad) expect(read(each), JSON.stringify(each)).toBeNull();
  expect(readRoomRecord(utf8('{'), record.session)).toBeNull();
});
