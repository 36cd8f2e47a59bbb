import * as Y from 'yjs';
import { toHex, wipe } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { MAX_PART_BYTES, MAX_PARTS } from '../encoding/kinds.ts';
import { canonicalStateVector } from '../encoding/state-vector.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import { reserveSendBudget } from '../relays/budget.ts';
import type { Published } from '../relays/publish.ts';
import { pauseLeft } from '../relays/relay-pause.ts';
import {
  afterSending,
  createDelivery,
  hasReturned,
  keepSigned,
  NOT_SENT,
  offerPart,
  type PartOffer,
} from '../send/offer-parts.ts';
import { relaysOf } from '../send/relay-health.ts';
import type { PassStep, SendPassNeeds } from '../send/send-pass.ts';
import { createSenderTurns, type SenderTurn } from '../send/sender-turn.ts';
import { nextSigningDate } from '../send/variants.ts';
import { type SignState, signStateOffThread } from '../snapshot/sign-off-thread.ts';
import type { OwnNote } from '../store/sent-rows.ts';
import { memberNoteDue } from './note-due.ts';

export type MemberNoteNeeds = Pick<
  SendPassNeeds,
  'session' | 'person' | 'database' | 'relays' | 'feed' | 'epochs' | 'clock' | 'pace'
> & { readonly sign?: SignState };

type Standing = {
  /** What a note is to be made of, when one is due. */
  readonly toSign?: { readonly activity: SenderTurn['activity']; readonly state: Uint8Array; readonly at: number };
  /** The relays that lack the present note. */
  readonly relays: readonly string[];
  readonly againMs?: number | undefined;
};

const MOST_VECTOR_BYTES = MAX_PART_BYTES * MAX_PARTS.m;
const LOOK_AGAIN_MS = 2_000;
const FAILED_AGAIN_MS = 60_000;

/**
 * Tells the other members how the board looks on this device, so that devices that have drifted apart find out. For the end of each pass of
 * the edit sender. No edit waits for a note: relays get it beside the passes, and when something goes wrong, it is tried again later.
 */
export function createMemberNoteStep(needs: MemberNoteNeeds): PassStep {
  const { session, database, relays, feed, clock, pace, sign = signStateOffThread } = needs;
  const turn = createSenderTurns(needs, ['receiverWholes']);
  const busy = new Set<string>();
  let latest = { sh: '', since: nowSeconds(clock) };

  const deliver = createDelivery({
    relays,
    pace,
    turn,
    offer: (step, relay) => offerNote(step, relay, { clockId: pace.clockId, steadyMs: clock.steadyMs() }),
    record: recordNote,
  });

  async function look(step: SenderTurn): Promise<Standing> {
    const { activity, counters, doc, now } = step;
    const { epoch, credential } = activity;
    const stateVector = canonicalStateVector(doc);
    const sh = toHex(sha256(stateVector));
    if (sh !== latest.sh) latest = { sh, since: now };
    const due = memberNoteDue(counters, { epoch, now, credentialId: credential.id, sh, changedAt: latest.since });

    const note = counters.memberNote?.epoch === epoch ? counters.memberNote : null;
    const lacking = note ? (await noteRelays(step)).filter((relay) => !hasReturned(note, relay, note.eventIds)) : [];
    const pauses = note ? lacking.map((relay) => pauseLeft(note.relayBackoff, relay, step.nowMs)) : [];
    const sending = {
      relays: lacking,
      ...(note && lacking.length > 0 && { againMs: Math.max(LOOK_AGAIN_MS, Math.min(...pauses)) }),
    };
    // a note that no relay has yet says as much as a newer one would
    const isKnown = !note || Object.keys(note.returnedBy).some((relay) => hasReturned(note, relay, note.eventIds));
    if (due === null || !isKnown) return sending;
    if (due > 0) return { againMs: due * 1000, ...sending };
    const isSayable = stateVector.length <= MOST_VECTOR_BYTES && !(await hasOpenWork(step));
    if (!isSayable) return sending;
    const at = await nextSigningDate(step, { samples: feed.clockSamples() });
    return { relays: [], toSign: { activity, state: Y.encodeStateAsUpdate(doc), at } };
  }

  async function write({ activity, state, at }: NonNullable<Standing['toSign']>): Promise<void> {
    const { secretKey } = await loadLocalIdentity(database, 'device');
    const signing = sign({ signer: { activity, deviceSecretKey: secretKey, at }, state, what: 'note' });
    const { svh, note } = await signing.finally(() => wipe(secretKey));
    await turn(async (step) => {
      const { epoch, credential } = step.activity;
      if (epoch !== activity.epoch || credential.id !== activity.credential.id) return;
      const eventIds = await keepSigned(step, note, { memberNote: true });
      step.save({
        memberNote: { ...NOT_SENT, epoch, at, sh: svh, credentialId: credential.id, eventIds },
        noteDue: null,
        lastSignedAt: Math.max(at, step.counters.lastSignedAt ?? 0),
      });
    });
  }

  async function serve(relay: string, signal: AbortSignal): Promise<void> {
    busy.add(relay);
    try {
      await deliver(relay, signal);
    } catch (error) {
      if (!signal.aborted) console.warn('boards: a note did not leave:', error);
    } finally {
      busy.delete(relay);
    }
  }

  return async (signal) => {
    try {
      let standing = await turn(look);
      if (standing.toSign) {
        await write(standing.toSign);
        standing = await turn(look);
      }
      const { relays: lacking, againMs } = standing;
      for (const relay of lacking) if (!busy.has(relay)) void serve(relay, signal);
      return againMs;
    } catch (error) {
      if (signal.aborted || !session.current()) throw error;
      console.warn('boards: a note could not be written:', error);
      return FAILED_AGAIN_MS;
    }
  };
}

/** Relays that are away don't keep a note from counting as sent. */
async function noteRelays(step: SenderTurn): Promise<readonly string[]> {
  const counting = (await relaysOf(step)).filter((row) => row.counting).map(({ relay }) => relay);
  return counting.length > 0 ? counting : step.activity.relays;
}

/** What this device has yet to send, or to get back, is part of what it would have to tell. */
async function hasOpenWork({ rows, activity }: SenderTurn): Promise<boolean> {
  const isOwn = ({ device }: { readonly device: string }) => device === activity.device;
  if ((await rows.outbox.all()).length > 0) return true;
  if ((await rows.count('inbox')) > 0 && (await rows.all('inbox')).some(isOwn)) return true;
  return (await rows.all('receiverWholes')).some((whole) => isOwn(whole) && whole.status !== 'refused');
}

async function offerNote(
  step: SenderTurn,
  relay: string,
  clock: { readonly clockId: string; readonly steadyMs: number },
): Promise<PartOffer> {
  const { activity, counters } = step;
  const note = counters.memberNote;
  if (note?.epoch !== activity.epoch) return { next: 'nothing' };
  const offer = await offerPart(step, note, relay, note.eventIds);
  if (offer.next !== 'send') return offer;
  const budget = await reserveSendBudget(step, { ...clock, device: activity.device, eventIds: [offer.eventId] });
  return budget.granted ? offer : { next: 'wait', ms: budget.retryAfterMs ?? LOOK_AGAIN_MS };
}

async function recordNote({ counters, nowMs, save }: SenderTurn, result: Published): Promise<void> {
  const note: OwnNote | undefined = counters.memberNote;
  if (note?.eventIds.includes(result.eventId)) save({ memberNote: { ...note, ...afterSending(note, result, nowMs) } });
}
