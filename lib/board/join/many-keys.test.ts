import { IDBFactory } from 'fake-indexeddb';
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { runAttempt } from '../../flow/attempt.ts';
import { createLife } from '../../flow/life.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { createSlices } from '../../nostr/slices.ts';
import { deriveEpoch, localIdentity } from '../../session/kit.ts';
import { devicePrefix } from '../encoding/client-ids.ts';
import { composeKeeperRekey } from '../keeper/compose.ts';
import { prepareBoardInvitation } from '../keeper/invitation.ts';
import type { RekeyPlan } from '../keeper/plan.ts';
import { signBoardRecord } from '../keeper/sign-record.ts';
import { boardSignerKey } from '../keys/signing-keys.ts';
import { retainBoardInvitation } from '../link/pending.ts';
import { createNetwork } from '../places/network-fixture.ts';
import { recordBody } from '../record/record-fixture.ts';
import { readSnapshot } from '../snapshot/read-snapshot.ts';
import { signState } from '../snapshot/sign-state.ts';
import { boardCalled } from '../snapshot/snapshot-fixture.ts';
import { openPlosketDatabase } from '../store/open-database.ts';
import { BOARD, countingBytes, createMember, NOW } from '../wire/wire-fixture.ts';
import { joinBoard } from './join-board.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const [A, B, C] = ['wss://a.example/', 'wss://b.example/', 'wss://c.example/'] as const;
const CHANGES = 300;

test('after 300 changes of key and a move to other relays, the link still lets newcomers in', async () => {
  const network = createNetwork();
  const give = (to: readonly string[], ...events: readonly (NostrEvent | undefined)[]) => {
    for (const event of events) for (const relay of to) if (event) network.relay(relay).set(event.id, event);
  };
  const ann = await createMember(0, 1, 2);
  const [authoritySecretKey, deviceSecretKey] = [new Uint8Array(32).fill(3), new Uint8Array(32).fill(2)];
  const { epoch: first, cred: credential } = ann;
  const common = { boardId: BOARD, roomId: first.id, authoritySecretKey, deviceSecretKey, credential };
  const { link: invite } = prepareBoardInvitation({
    ...common,
    created: NOW,
    checkpoint: null,
    current: { epoch: 0, secret: countingBytes(0) },
    base: 'https://boards.example/j/plosket/',
    relays: [A, B],
    at: NOW,
  });
  const body = recordBody(ann.person, { invite, relays: [A, B] });
  let [epoch, certificate] = [first, ann.cert];
  let record = signBoardRecord({ ...common, body, epoch, certificate, at: NOW });
  const person = { pubkey: ann.person, signer: localIdentity(ann.personKey) as never };
  const clock = createFakeClock();

  for (let change = 0; change < CHANGES; change++) {
    const { members } = record.inner.body;
    const subKey = publicKeyOf(boardSignerKey({ boardId: BOARD, epoch, deviceSecretKey }));
    const plan: RekeyPlan = {
      fromEpoch: change,
      toEpoch: change + 1,
      members,
      keep: [devicePrefix(ann.device)],
      recipients: [ann.person, subKey].sort(),
      removed: [],
      deferred: [],
      notCarried: [],
      pendingFuture: [],
      dropped: [],
      frozen: { e: change, entries: [] },
    };
    const parts = { ...common, person, epoch, current: record.inner, plan, at: NOW + change };
    const composed = await runAttempt({ current: () => true }, (attempt) =>
      composeKeeperRekey(attempt, parts, createSlices(clock)),
    );
    if (!composed) throw new Error('The key did not change.');
    const { rekey, invitation, secret } = composed;
    give([A, B], composed.record.outer, rekey, invitation.welcome, invitation.retirement);
    ({ record, certificate } = composed);
    epoch = deriveEpoch({ epoch: change + 1, secret });
  }
  const { event: before, body: last } = record.inner;
  const at = NOW + CHANGES;
  const grace = { relays: [A], servers: [], until: at + 600_000 };
  const moved = { ...last, seq: last.seq + 1, prev: before.id, relays: [B, C], grace };
  give([A, B, C], signBoardRecord({ ...common, body: moved, epoch, certificate, at }).outer);
  const activity = { boardId: BOARD, epochKeys: epoch, device: ann.device, credential, certificate };
  const { snapshot } = signState({
    signer: { activity, deviceSecretKey, at },
    state: boardCalled('Tea').state,
    what: 'snapshot',
  });
  give([C], record.outer, ...snapshot.map(({ bytes }) => JSON.parse(new TextDecoder().decode(bytes)) as NostrEvent));

  globalThis.indexedDB = new IDBFactory();
  const secretKey = new Uint8Array(32).fill(9);
  const ben = { ...createLife(), pubkey: publicKeyOf(secretKey), signer: localIdentity(secretKey) as never };
  const needs = {
    person: ben,
    database: await openPlosketDatabase(),
    clock: { ...clock, nowMs: () => (at + 60) * 1000 },
    lock: <T>(_name: string, work: () => Promise<T>) => work(),
    fetch: async () => new Response(null, { status: 404 }),
    openRelays: network.openRelays,
    readSnapshot,
  };
  const joined = runAttempt(ben, async (attempt) =>
    joinBoard(attempt, await retainBoardInvitation(attempt, last.invite, needs), needs),
  );
  expect(await joined).toEqual({ status: 'joined' });
});
