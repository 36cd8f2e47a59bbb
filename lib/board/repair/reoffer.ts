import { nowSeconds } from '../../flow/clock.ts';
import type { ReceiveNeeds } from '../receive/context.ts';
import { receiveUpdateEvent } from '../receive/receive.ts';
import { changePeerSync, readPeerSync } from './peer-sync.ts';

/**
 * Looks at those edits again that a new document lacks. Each has a turn of its own, and when this device ends in between, the next call goes
 * on where it was.
 */
export async function resumePeerReoffer(needs: ReceiveNeeds): Promise<void> {
  const { session } = needs;
  const { boardId } = session;
  const pending = await session.turn(['device', 'signed'], async ({ rows, counters }) => {
    const sync = await readPeerSync(rows, boardId, counters.currentEpoch);
    if (!sync?.isReoffering) return null;
    const { reloadedSnapshot } = sync;
    const events = (await rows.all('signed')).flatMap((row) => {
      const isPending = row.origin === 'remote' && row.status === 'reoffer' && row.reofferedFor !== reloadedSnapshot;
      return isPending ? [{ event: row.event, epoch: row.epoch, relays: row.relays }] : [];
    });
    return { events, reloadedSnapshot };
  });
  if (!pending) return;
  for (const { event, epoch, relays } of pending.events) {
    for (const relay of relays) {
      const { status } = await receiveUpdateEvent(needs, event, { epoch, relay, isVerified: true });
      if (status !== 'deferred') break;
    }
    await session.turn(['signed'], async ({ rows }) => {
      const row = await rows.get('signed', event.id);
      if (row?.origin !== 'remote' || row.status !== 'reoffer') return;
      await rows.put('signed', { ...row, reofferedFor: pending.reloadedSnapshot });
    });
  }
  await session.turn(['device'], (turn) => changePeerSync(turn, nowSeconds(needs.clock), { isReoffering: false }));
}
