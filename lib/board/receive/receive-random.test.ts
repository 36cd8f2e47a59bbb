import { expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import { seededRandom } from '../../../testing/moody-relay.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { reconcilePeerSnapshot } from '../repair/reconcile.ts';
import { createRepairing, snapshotOf } from '../repair/repair-fixture.ts';
import { NOW } from '../wire/wire-fixture.ts';
import { drainReceiverInbox } from './drain.ts';
import { receiveUpdateEvent } from './receive.ts';
import { createOther, createReceiving, RELAY } from './receive-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

/** Thousands by hand: RECEIVE_RUNS=5000. Those of one seed alone: RECEIVE_FIRST_RUN=48 RECEIVE_RUNS=1 */
const RUNS = Number(process.env.RECEIVE_RUNS ?? 60);
const FIRST_RUN = Number(process.env.RECEIVE_FIRST_RUN ?? 0);
const DAY_MS = 24 * 3_600_000;

type Writer = Awaited<ReturnType<typeof createOther>>;

/** Signs an edit as often as its sending was cut short. Only all of these together have each part. */
function send({ sign }: Writer, edit: Uint8Array, random: () => number): readonly NostrEvent[] {
  const events: NostrEvent[] = [];
  const places = new Set<number>();
  for (let time = 0; places.size < sign(edit).length; time++) {
    const parts = sign(edit, NOW + time);
    const first = random() < 0.7 ? 0 : Math.floor(random() * parts.length);
    const end = first + 1 + Math.floor(random() * (parts.length - first));
    events.push(...parts.slice(first, end));
    for (let place = first; place < end; place++) places.add(place);
  }
  return events;
}

test.each(Array.from({ length: RUNS }, (_, run) => FIRST_RUN + run))(
  'edits arrive however often their sending was cut short, in whatever order, and after a repair (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const ann = await createReceiving();
    let { session } = ann;
    const writers = [await createOther(21), await createOther(31)];
    const edits: Uint8Array[] = [];
    const onRelay: NostrEvent[] = [];
    for (let count = 0; count < 8; count++) {
      const writer = writers[Math.floor(random() * writers.length)] as Writer;
      if (random() < 0.5) writer.hear(...edits);
      writer.board.meta.set(`${count % 5}`, 'x'.repeat(random() ** 2 * 100_000));
      const edit = writer.board.edits.at(-1) as Uint8Array;
      // this one is written once more, with another one
      const isJoined = random() < 0.2;
      if (isJoined) onRelay.push(...send(writer, edit, random).slice(0, 1));
      edits.push(edit);
      if (!isJoined) onRelay.push(...send(writer, edit, random));
      else {
        writer.board.meta.set('last', count);
        const next = writer.board.edits.at(-1) as Uint8Array;
        edits.push(next);
        onRelay.push(...send(writer, Y.mergeUpdates([edit, next]), random));
      }
    }

    const receive = async (event: NostrEvent) => {
      const { freesOthers } = await receiveUpdateEvent({ session, clock: ann.clock }, event, {
        epoch: 0,
        relay: RELAY,
      });
      if (freesOthers) await drainReceiverInbox({ session, clock: ann.clock });
    };
    // Ann's device is approved for a month
    let daysLeft = 25;
    for (let heard = 0; heard < onRelay.length; heard++) {
      await receive(onRelay[Math.floor(random() ** 2 * onRelay.length)] as NostrEvent);
      if (random() < 0.02) {
        await session.close();
        session = await ann.open();
      }
      if (random() < 0.02) {
        const snapshot = await snapshotOf(...edits.slice(0, 2));
        await reconcilePeerSnapshot(await createRepairing(ann, session), snapshot);
      }
      if (random() < 0.02) {
        const days = random() * Math.min(10, daysLeft);
        daysLeft -= days;
        await ann.clock.sleep(days * DAY_MS);
      }
    }

    const expected = new Y.Doc();
    for (const edit of edits) Y.applyUpdate(expected, edit);
    // the relay is read in full
    for (let reading = 0; reading < 3; reading++) {
      for (const event of onRelay) await receive(event);
      await drainReceiverInbox({ session, clock: ann.clock });
      await ann.clock.sleep(3_600_000);
    }
    const found = await session.turn([], async ({ doc }) => doc.getMap('meta').toJSON());
    await session.close();
    expect(found).toEqual(expected.getMap('meta').toJSON());
  },
);
