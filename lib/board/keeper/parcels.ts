import type { NostrEvent } from '../../nostr/event.ts';
import { endpointsAt } from '../record/installed-record.ts';
import type { Parcel, ParcelOwner } from '../relays/deliver.ts';
import { deliveryOf, noteAnswer, noteSending, refusesForGood, waitFor } from '../relays/deliveries.ts';
import { type KeeperIntent, readIntent, recordOf } from './intent.ts';
import type { KeeperTurn, RunKeeperTurn } from './keeper-turn.ts';
import { KeeperRekeyRefusal } from './refusal.ts';

/**
 * All events of a change that relays are to have, in their order. The next record cannot be read before its rekey is there, and with the
 * rekey alone all devices would stop: so that goes out after it. The new link opens the board once this device is in the new epoch itself.
 */
export function eventsOf({ record, bridges = [], rekey, invitation, phase }: KeeperIntent): Map<string, NostrEvent> {
  const { welcome, retirement } = invitation;
  const moves = bridges.map(({ outer }, index) => [`bridge/${index}`, outer] as const);
  const links = [['welcome', welcome] as const, ...(retirement ? [['retirement', retirement] as const] : [])];
  return new Map([['record', record.outer], ...moves, ['rekey', rekey], ...(phase === 'adopted' ? links : [])]);
}

export function parcelsOf(intent: KeeperIntent): readonly Parcel[] {
  const keys = [...eventsOf(intent).keys()];
  return keys.map((key, index) => {
    const before = keys[index - 1];
    const { returnedBy } = deliveryOf(intent.sent, key);
    return { key, returnedBy, ...(before !== undefined && { after: { key: before, from: 'same' } }) };
  });
}

/** Where the board lies now, and where it lies in the next epoch. */
export function targetsOf(intent: KeeperIntent, { current, now }: Pick<KeeperTurn, 'current' | 'now'>) {
  const places = [recordOf(intent), current.body].map((body) => endpointsAt(body, 'relays', now));
  return [...new Set(places.flat())];
}

export const ownerOf = ({ epoch, intentId }: KeeperIntent, turn: RunKeeperTurn): ParcelOwner => ({
  authorise: (key, relay) =>
    turn(async ({ rows, nowMs, save }) => {
      const intent = await readIntent(rows, epoch);
      const event = intent && eventsOf(intent).get(key);
      if (intent?.intentId !== intentId || intent.phase === 'lost' || !event) return { wait: null };
      const wait = waitFor(intent.sent, relay, nowMs);
      if (wait > 0) return { wait };
      const phase = intent.phase === 'built' ? 'publishing' : intent.phase;
      await rows.put('keeperRekeys', { ...intent, phase, sent: noteSending(intent.sent, key, relay) });
      save({});
      return { event };
    }),
  record: (key, relay, answer) =>
    turn(async ({ rows, nowMs, save }) => {
      const intent = await readIntent(rows, epoch);
      if (intent?.intentId !== intentId) throw new KeeperRekeyRefusal('invalid-state', 'the rekey was taken back');
      await rows.put('keeperRekeys', { ...intent, sent: noteAnswer(intent.sent, key, relay, answer, nowMs) });
      save({});
    }),
});

/** Relays that take nothing of the change. The keeper may have the board leave them. */
export const refusingRelays = ({ sent }: KeeperIntent, relays: readonly string[]): readonly string[] =>
  relays.filter((relay) => ['record', 'rekey'].some((key) => refusesForGood(deliveryOf(sent, key), relay)));
