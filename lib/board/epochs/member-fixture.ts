import { onTestFinished } from 'vitest';
import type { NostrEvent } from '../../nostr/event.ts';
import { giveUpBeatenChange } from '../keeper/give-up-beaten.ts';
import type { createKeeperDevice } from '../keeper/keeper-fixture.ts';
import { A, B } from '../keeper/keeper-fixture.ts';
import type { BoardRelays } from '../ports.ts';
import { receiveUpdateEvent } from '../receive/receive.ts';
import { createOther } from '../receive/receive-fixture.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import { createKnownKeys } from '../relays/known-board.ts';
import { isOwnEdit } from '../send/batches.ts';
import { ensureSenderInstallation } from '../session/installation.ts';
import { createMemberDevice } from '../session/session-fixture.ts';
import type { EpochRow, RecordsRow } from '../store/epoch-rows.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { type AdoptNeeds, adoptBoardEpoch } from './adopt.ts';
import { createEpochWatch } from './epoch-watch.ts';
import { followBoardEpoch } from './follow.ts';
import { switchToWinningRekey } from './switch.ts';

type Keeper = Awaited<ReturnType<typeof createKeeperDevice>>;

/** A member of the keeper's board, with a device of their own and the same relays. */
export async function joinBoard({ rows, clock, ports }: Keeper, personByte: number) {
  const { invite } = await rows(async (all) => {
    const [records, epoch] = [await all.get('records', 0), await all.get('epochs', 0)];
    return readCurrentRecord(records as RecordsRow, epoch as EpochRow)?.body ?? { invite: '' };
  });
  const device = await createMemberDevice(personByte, personByte + 100, { relays: [A, B], invite }, clock);
  const { member } = device;
  const session = await device.open();
  onTestFinished(() => session.close());
  await ensureSenderInstallation(session, member.person);
  const { sign } = await createOther(personByte);
  const person = { pubkey: member.person, current: () => true, signal: session.signal, signer: {} as never };
  let comeBack = () => {};
  const relays: BoardRelays = {
    ...ports,
    live(filters, hear) {
      comeBack = () => [A, B].forEach((relay) => void hear.line(relay, true));
      return ports.live(filters, hear);
    },
  };
  const epochs = createEpochWatch({ session, clock, relays, person: member.person });
  let fullReads = 0;
  const needs: AdoptNeeds = {
    session,
    clock,
    person,
    epochs,
    relays: ports,
    keys: createKnownKeys(BOARD),
    giveUpBeaten: giveUpBeatenChange,
    feed: {
      catchUp: async ({ full = false } = {}) => {
        if (full) fullReads += 1;
        return [A, B];
      },
    },
  };
  return {
    ...device,
    session,
    needs,
    fullReads: () => fullReads,
    /** Writes on the board. Gives the event as the others get it. */
    async write(key: string, value: string, at?: number): Promise<NostrEvent> {
      await session.commit(({ meta }) => void meta.set(key, value));
      const own = (await device.rows((all) => all.all('docUpdates'))).filter(isOwnEdit).at(-1);
      return sign(own?.bytes as Uint8Array, at)[0] as NostrEvent;
    },
    receive: (event: NostrEvent, epoch = 0) =>
      receiveUpdateEvent({ session, clock }, event, { epoch, relay: A, isVerified: true }),
    comeBack: () => comeBack(),
    /** Once the relays are heard again. */
    follow() {
      comeBack();
      return followBoardEpoch(needs);
    },
    switch() {
      comeBack();
      return switchToWinningRekey(needs);
    },
    /** All that this device wrote has reached the others. */
    deliver: () =>
      device.rows(async (all) => {
        for (const { id } of await all.outbox.all()) await all.outbox.delete(id);
      }),
    adopt: () => adoptBoardEpoch(needs),
    meta: () => session.turn([], async ({ doc }) => doc.getMap('meta').toJSON()),
    counters: () => device.rows((all) => all.get('counters')),
  };
}
