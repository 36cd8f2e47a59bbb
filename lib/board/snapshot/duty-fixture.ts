import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_SNAPSHOT_KIND } from '../encoding/kinds.ts';
import { createRelayPace } from '../relays/budget.ts';
import { A, B, createSending } from '../send/send-fixture.ts';
import { createSenderTurns } from '../send/sender-turn.ts';
import { ensureCurrentCertificate, ensureSenderInstallation } from '../session/installation.ts';
import { NO_OTHER_EPOCHS } from '../session/session-fixture.ts';
import { NOW } from '../wire/wire-fixture.ts';
import { runKeeperSnapshotDuty, type SnapshotDutyNeeds, type SnapshotDutyResult } from './duty.ts';
import { GATE_STORES } from './gate.ts';
import { readSnapshot } from './read-snapshot.ts';
import { signState } from './sign-state.ts';
import { storedOn } from './snapshot-fixture.ts';

export const isSnapshot = ({ kind }: NostrEvent) => kind === BOARD_SNAPSHOT_KIND;

const NO_SERVER: SnapshotDutyNeeds['fetch'] = async () => new Response(null, { status: 500 });

/** A device on a board with two relays, which may write snapshots. The keeper's, unless another person is asked for. */
export async function createDuty(who?: Parameters<typeof createSending>[1], fetch = NO_SERVER) {
  const device = await createSending([A, B], who);
  const { clock, database, lines, member, relay, until } = device;
  const session = await device.open();
  await ensureSenderInstallation(session, member.person);
  await ensureCurrentCertificate(session, { person: member.person, now: NOW, epochs: NO_OTHER_EPOCHS });
  const snapshotsOn = (address: string) => [...relay(address).held.values()].filter(isSnapshot);
  const needs: SnapshotDutyNeeds = {
    session,
    database,
    clock,
    person: { pubkey: member.person, current: () => true, signal: session.signal, signer: {} as never },
    epochs: NO_OTHER_EPOCHS,
    pace: createRelayPace(clock),
    read: readSnapshot,
    sign: async (request) => signState(request),
    fetch,
    feed: { isCaughtUp: () => true, catchUp: async () => [], clockSamples: () => [] },
    relays: {
      publish: lines.publish,
      stored: (...query) => storedOn({ [A]: snapshotsOn(A), [B]: snapshotsOn(B) })(...query),
    },
  };
  return {
    ...device,
    session,
    needs,
    snapshotsOn,
    turn: createSenderTurns(needs, GATE_STORES),
    /** Time passes until the duty is done. */
    async run(): Promise<SnapshotDutyResult> {
      const found: SnapshotDutyResult[] = [];
      const running = runKeeperSnapshotDuty(needs, session.signal).then((result) => found.push(result));
      await Promise.race([running, until(() => found.length > 0, 600_000, 500)]);
      await running;
      return found[0] as SnapshotDutyResult;
    },
  };
}
