import { wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds, pause } from '../../flow/clock.ts';
import { deriveEpoch } from '../../session/kit.ts';
import { issueSubKeyCertificate } from '../keys/signing-keys.ts';
import type { BoardTurn } from '../ports.ts';
import { deliver, type ParcelOwner } from '../relays/deliver.ts';
import { deliveryOf, NOTHING_SENT, noteAnswer, noteSending } from '../relays/deliveries.ts';
import { createKnownKeys } from '../relays/known-board.ts';
import { refusalOf } from '../send/relay-health.ts';
import { signUpdateParts } from '../send/sign-update.ts';
import type { CreationPhase } from '../view.ts';
import {
  type Creation,
  goOn,
  holdersOf,
  readCreation,
  SHARE_STORES,
  type ShareNeeds,
  withDeviceKey,
} from './creation.ts';
import { shareError } from './share-failure.ts';

/** Once one relay has all of the board, the others may take so much longer. They get it later. */
const PATIENCE_MS = 2_000;
/** All of a small board. Of a large one, no relay gets more before it has taken the record. */
const SENT_AT_ONCE = 3;
const SEED_BATCH = 'owned-seed:v1';

/** The first edit of the board. From then on, this device knows its events as its own. */
export async function signSeed(attempt: Attempt, needs: ShareNeeds, { keeper }: Creation): Promise<void> {
  const { session, clock } = needs;
  const { boardId, device } = session;
  await withDeviceKey(attempt, needs, async ({ credential, deviceSecretKey }) => {
    const at = nowSeconds(clock);
    const epochKeys = deriveEpoch({ epoch: 0, secret: keeper.epochZeroSecret });
    const { cert: certificate, signingSubKey } = await issueSubKeyCertificate(
      { boardId, epoch: epochKeys, deviceSecretKey },
      credential,
      at,
    );
    wipe(signingSubKey);
    const activity = { boardId, device, epochKeys, credential, certificate };
    await attempt.step(() =>
      session.turn(SHARE_STORES, async ({ rows, save }) => {
        const seed = await rows.get('docUpdates', 1);
        if (seed?.origin !== 'local') throw new Error('The first edit of the board is not on this device any more');
        const parts = signUpdateParts({ activity, deviceSecretKey, at }, { bytes: seed.bytes, k: [seed.k] });
        for (const { eventId, bytes, createdAt } of parts) {
          const own = { boardId, epoch: 0, eventId, createdAt, bytes, devicePubkey: device, origin: 'local' } as const;
          await rows.put('signed', { ...own, possiblyPublished: true, returnedBy: [] });
        }
        const eventIds = parts.map(({ eventId }) => eventId);
        const publication = { batchId: SEED_BATCH, epoch: 0, eventIds, createdAt: at };
        await rows.put('docUpdates', { ...seed, publications: [...(seed.publications ?? []), publication] });
        await rows.put('certs', { boardId, epoch: 0, credentialId: credential.id, credential: certificate });
        save({ lastSignedAt: at, lastEditAt: at });
      }),
    );
  });
}

/** Throws a `ShareError` as long as no relay has all of it. */
export async function sendNewBoard(attempt: Attempt, needs: ShareNeeds, creation: Creation): Promise<void> {
  const { session, person, clock, pace, openRelays } = needs;
  const { keeper, relays: addresses, events, sent } = creation;
  const known = createKnownKeys(session.boardId);
  known.learn(deriveEpoch({ epoch: 0, secret: keeper.epochZeroSecret }));
  const relays = openRelays(addresses, known);
  const parcels = events.map(({ key }, index) => ({
    key,
    returnedBy: deliveryOf(sent, key).returnedBy,
    ...(index >= SENT_AT_ONCE && { after: { key: 'record', from: 'same' } as const }),
  }));
  const owner = ownerOf(needs, creation);
  const sending = { relays, clock, pace, signal: attempt.signal };
  let tellWhole = () => {};
  const isWhole = new Promise<void>((resolve) => {
    tellWhole = resolve;
  });
  const serve = async (relay: string) => {
    await deliver(parcels, [relay], owner, sending);
    const now = await session.turn(SHARE_STORES, (turn) => readCreation(turn, person.pubkey, session.device));
    if (holdersOf(now).includes(relay)) tellWhole();
  };
  const served = Promise.all(addresses.map(serve));
  try {
    await attempt.step(Promise.race([served, isWhole.then(() => pause(clock, PATIENCE_MS))]));
  } finally {
    served.catch(() => {});
    relays.close();
  }
  const phase = await attempt.step(() => session.turn(SHARE_STORES, (turn) => finish(turn, needs)));
  if (phase !== 'ready') throw shareError(phase === 'seed-pending' ? 'seed' : 'relay');
}

function ownerOf({ session, clock }: ShareNeeds, { events }: Creation): ParcelOwner {
  const note = (change: (sent: Creation['sent']) => Creation['sent']): Promise<void> =>
    session.turn(['keeper'], async ({ rows, save }) => {
      const keeper = await rows.get('keeper');
      if (!keeper?.creation) throw new Error('This board was not made here');
      const before = (keeper.creation.sent as Creation['sent'] | undefined) ?? NOTHING_SENT;
      await rows.put('keeper', { ...keeper, creation: { ...keeper.creation, sent: change(before) } });
      save({});
    });
  return {
    async authorise(key, relay) {
      const event = events.find((each) => each.key === key)?.event;
      if (!event) return { wait: null };
      await note((sent) => noteSending(sent, key, relay));
      return { event };
    },
    record: (key, relay, answer) => note((sent) => noteAnswer(sent, key, relay, answer, clock.nowMs())),
  };
}

/** Once one relay has everything, the board is shared. The others stop counting, and get what they missed when they are back. */
async function finish(turn: BoardTurn, needs: ShareNeeds): Promise<CreationPhase> {
  const { session, person, clock } = needs;
  const { rows, counters, save } = turn;
  const creation = await readCreation(turn, person.pubkey, session.device);
  if (creation.phase === 'ready') return creation.phase;
  const holders = holdersOf(creation);
  if (holders.length === 0) {
    const hasBegun = holdersOf(creation, ['welcome', 'record']).length > 0;
    if (!hasBegun) return 'relay-pending';
    await goOn(rows, 'seed-pending');
    save({});
    return 'seed-pending';
  }
  for (const row of await rows.all('relays')) {
    const isHolder = holders.includes(row.relay);
    const refusal = creation.events
      .flatMap(({ key }) => deliveryOf(creation.sent, key).refusedBy)
      .find(({ relay, retryable }) => relay === row.relay && !retryable);
    const reason = isHolder ? null : refusal ? refusalOf(refusal.reason) : 'unanswered';
    const missed = isHolder ? {} : { missed: { from: 1, through: 1 } };
    await rows.put('relays', { ...row, ...missed, counting: isHolder, reason, changedAt: clock.nowMs() });
  }
  for (const { id, docSeq } of await rows.outbox.all()) if (docSeq === 1) await rows.outbox.delete(id);
  for (const { key, event } of creation.events) {
    const signed = key.startsWith('edit/') ? await rows.get('signed', event.id) : undefined;
    const { returnedBy } = deliveryOf(creation.sent, key);
    if (signed?.origin === 'local') await rows.put('signed', { ...signed, returnedBy });
  }
  const client = await rows.get('clients', creation.seed.clientId);
  if (client) await rows.put('clients', { ...client, postedEpochs: [0] });
  await goOn(rows, 'ready');
  const { countedIdsByEpoch } = counters;
  save({
    countedIdsByEpoch: { ...countedIdsByEpoch, 0: [...new Set([...(countedIdsByEpoch[0] ?? []), creation.seed.k])] },
    noteDue: { epoch: 0, since: nowSeconds(clock) },
  });
  return 'ready';
}
