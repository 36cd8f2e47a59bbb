import { deriveClientId, devicePrefix } from '../encoding/client-ids.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { pauseLeft } from '../relays/relay-pause.ts';
import type { BatchRow, SignedPart } from '../store/sent-rows.ts';
import { isRefusing } from './relay-health.ts';
import { signingDate } from './sender-clock.ts';
import type { SenderTurn, SigningKeys } from './sender-turn.ts';
import { checkSenderVariantParts, type OwnUpdate, signUpdateParts } from './sign-update.ts';

export type OfferNeeds = SigningKeys & {
  readonly batchId: string;
  readonly relay: string;
  /** The relay has just been asked for what may be there already. */
  readonly isAsked: boolean;
  /** Once in a run, a relay that takes nothing is offered each edit all the same. */
  readonly mayTryRefusing: boolean;
};

/** What is to be done next so that a relay has an edit. */
export type Offer =
  | { readonly next: 'nothing' }
  | { readonly next: 'wait'; readonly ms: number }
  /** This device ended between sending and hearing of it, or the relay was slow. */
  | { readonly next: 'ask'; readonly parts: readonly SignedPart[] }
  | { readonly next: 'send'; readonly variant: number; readonly parts: readonly SignedPart[] };

type Variant = readonly SignedPart[];

/** Others look for new edits by their dates, and don't find one that comes much later than it was signed. */
const FRESH_SECONDS = 600;

const NOTHING: Offer = { next: 'nothing' };
const NEXT_SECOND_MS = 1_000;

/**
 * Chooses the events for one relay, and notes that they may be there from now on. Relays get the same ones, unless these have become too
 * old, or the clock was wrong when they were signed.
 */
export async function offerBatch(turn: SenderTurn, needs: OfferNeeds): Promise<Offer> {
  const { rows, now, nowMs } = turn;
  const { batchId, relay, isAsked } = needs;
  const batch = await rows.get('batches', batchId);
  const health = await rows.get('relays', relay);
  if (!batch || batch.closed || !health || hasAll(batch, relay, now)) return NOTHING;
  const isOnceMore = isRefusing(health);
  if (isOnceMore && !needs.mayTryRefusing) return NOTHING;
  const left = pauseLeft(batch.relayBackoff, relay, nowMs);
  if (left > 0) return { next: 'wait', ms: left };

  const own = batch.variants[relay] ?? [];
  const last = own.at(-1);
  const isTried = last?.some(({ possiblyPublished }) => possiblyPublished) ?? false;
  if (last && isTried && !isAsked && !isAhead(dateOf(last), now)) {
    return { next: 'ask', parts: last.filter((part) => !part.returnedBy.includes(relay)) };
  }
  if (isOnceMore && isTried && last && now <= dateOf(last) && !isAhead(dateOf(last), now)) {
    return { next: 'wait', ms: NEXT_SECOND_MS };
  }
  if (last && isFresh(last, now) && !(isOnceMore && isTried)) return publish(turn, batch, relay, own.length - 1);

  const shared = isOnceMore ? undefined : freshVariant(batch, own, now);
  const parts = shared ?? (await signAnew(turn, { bytes: batch.mergedBytes, k: batch.k }, needs));
  const isLost = last !== undefined && batch.attemptedVariantByRelay?.[relay] === own.length - 1;
  const resigned = batch.resignCountByRelay?.[relay] ?? 0;
  const next: BatchRow = {
    ...batch,
    variants: { ...batch.variants, [relay]: [...own, parts] },
    ...(isLost && { resignCountByRelay: { ...batch.resignCountByRelay, [relay]: resigned + 1 } }),
  };
  return publish(turn, next, relay, own.length);
}

/** Whether the relay has given back every event of one signing. What is dated ahead counts for nothing. */
export const hasAll = ({ variants }: BatchRow, relay: string, now: number): boolean =>
  (variants[relay] ?? []).some(
    (parts) => !isAhead(dateOf(parts), now) && parts.every(({ returnedBy }) => returnedBy.includes(relay)),
  );

/** Signs an edit at this moment, with new events. */
export async function signAnew(turn: SenderTurn, update: OwnUpdate, keys: SigningKeys): Promise<Variant> {
  const { activity, now, save } = turn;
  const at = await nextSigningDate(turn, keys);
  const parts = signUpdateParts({ activity, deviceSecretKey: keys.deviceSecretKey, at }, update);
  checkSenderVariantParts(activity, parts, update, now);
  save({ lastSignedAt: at });
  return parts.map((part) => ({ ...part, possiblyPublished: false, returnedBy: [] }));
}

/** The date with which to sign now. Throws when the clock of this device must be wrong. */
export async function nextSigningDate(
  { rows, activity, counters, now }: SenderTurn,
  { samples }: Pick<SigningKeys, 'samples'>,
): Promise<number> {
  const { person, epoch, rekeyCreatedAt } = activity;
  const board = await rows.get('boards');
  const records = await rows.get('records', epoch);
  return signingDate({
    now,
    person,
    rekeyCreatedAt,
    samples,
    signedAt: [
      counters.lastSignedAt ?? 0,
      board?.receiverAnchor?.created ?? 0,
      ...(records?.held.map(({ event }) => event.created_at) ?? []),
    ],
  });
}

/**
 * Before an event leaves, the disk knows of it: when this device ends at any moment afterwards, it still recognises it as its own, and sends
 * no other in its place.
 */
export async function authorizeDispatch(turn: SenderTurn, batch: BatchRow, parts: Variant): Promise<void> {
  const { rows, activity, counters, save } = turn;
  const { boardId, device } = activity;
  const { batchId, epoch, k } = batch;
  const createdAt = dateOf(parts);
  const eventIds = parts.map(({ eventId }) => eventId);
  const entries = await rows.outbox.inBatch(batchId);
  if (entries.length !== batch.entryIds.length) throw new Error('batch outbox linkage is missing');
  for (const { docSeq, k: counter } of entries) {
    const row = await rows.get('docUpdates', docSeq);
    if (row?.origin !== 'local' || row.k !== counter) throw new Error('batch local archive linkage is missing');
    const { publications = [] } = row;
    const isNoted = publications.some((each) => each.eventIds.join() === eventIds.join());
    if (isNoted) continue;
    const publication = { batchId, epoch, eventIds, createdAt };
    await rows.put('docUpdates', { ...row, publications: [...publications, publication] });
  }
  await archiveParts(turn, parts);
  for (const counter of k) {
    const client = await rows.get('clients', deriveClientId(boardId, device, counter));
    if (client?.devicePrefix !== devicePrefix(device)) throw new Error('published client provenance is missing');
    if (client.postedEpochs.includes(epoch)) continue;
    await rows.put('clients', { ...client, postedEpochs: [...client.postedEpochs, epoch] });
  }
  if (createdAt > (counters.lastEditAt ?? 0)) save({ lastEditAt: createdAt });
}

/** Own events as they may lie on relays. */
export async function archiveParts({ rows, activity }: SenderTurn, parts: Variant): Promise<void> {
  const { boardId, device: devicePubkey, epoch } = activity;
  for (const { eventId, bytes, createdAt } of parts) {
    const known = await rows.get('signed', eventId);
    if (known) continue;
    const own = { boardId, epoch, eventId, createdAt, bytes, devicePubkey, origin: 'local' } as const;
    await rows.put('signed', { ...own, possiblyPublished: true, returnedBy: [] });
  }
}

async function publish(turn: SenderTurn, batch: BatchRow, relay: string, variant: number): Promise<Offer> {
  const variants = batch.variants[relay] ?? [];
  const parts = variants[variant] ?? [];
  if (!parts.every(({ possiblyPublished }) => possiblyPublished)) await authorizeDispatch(turn, batch, parts);
  const authorised = parts.map((part) => ({ ...part, possiblyPublished: true }));
  await turn.rows.put('batches', {
    ...batch,
    variants: { ...batch.variants, [relay]: variants.with(variant, authorised) },
  });
  return { next: 'send', variant, parts: authorised.filter(({ returnedBy }) => !returnedBy.includes(relay)) };
}

/** A variant that was signed for another relay, and that this one has not been offered. */
function freshVariant({ variants }: BatchRow, own: readonly Variant[], now: number): Variant | undefined {
  const known = new Set(own.flat().map(({ eventId }) => eventId));
  return Object.values(variants)
    .flat()
    .filter((parts) => isFresh(parts, now) && !parts.some(({ eventId }) => known.has(eventId)))
    .toSorted((a, b) => dateOf(a) - dateOf(b))
    .at(-1)
    ?.map((part) => ({ ...part, possiblyPublished: false, returnedBy: [] }));
}

const isFresh = (parts: Variant, now: number) => dateOf(parts) > now - FRESH_SECONDS && !isAhead(dateOf(parts), now);

const dateOf = (parts: Variant): number => parts[0]?.createdAt ?? 0;
