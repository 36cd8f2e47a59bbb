import type { DeletionPool } from '../../../../lib/deletion/sweep-own-events.ts';
import { inTime } from '../../../../lib/flow/until-aborted.ts';
import { openNodeRoomRelay } from '../../../../lib/home-node/room-relay.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { Signer } from '../../../../obrin-login/src/signer.ts';
import type { Person } from '../../account/person.ts';
import type { Page } from '../../open/page.ts';
import { roomIdOf } from '../../open/room-context.ts';
import { type PersonStore, personStore } from '../../records/stores.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { showDestructEffect } from '../../room/endings/destruct-effect.tsx';
import { DESTRUCT_STATUS, gaveUpText } from '../../room/endings/end-texts.ts';
import type { DeletionMaterial } from '../../tidy-up/deletion-material.ts';
import { createRoomTabs } from '../../tidy-up/room-tabs.ts';
import type { TidyUpAccount } from '../../tidy-up/run-tidy-up.ts';
import { createSettledDate } from '../../tidy-up/settled-date.ts';
import { createSweep } from '../../tidy-up/sweep.ts';
import { type TidyUpPlan, type TidyUpPlanNeeds, tidyUpPlanFromSavedRoom } from '../../tidy-up/tidy-up-plan.ts';
import type { RoomForgetting } from '../forgetting/forget-room.ts';
import { BookmarkStore, bookmarkOwners } from '../of-account/bookmark-store.ts';
import { buryRoom } from '../of-account/bury-room.ts';
import type { PersonsRooms } from '../of-account/follow-account.ts';
import { readPositionsToDelete } from '../of-account/read-positions-to-delete.ts';
import { type OwnRoutes, WITHDRAW_FIRST } from '../own-routes.ts';

export type SelfDestructsNeeds = {
  /** Gives how rooms are forgotten in the records of any person at this device. */
  forgetting(records: PersonStore, account: string | null): RoomForgetting;
  readonly rooms: Pick<PersonsRooms, 'bury'>;
  readonly ownRoutes: OwnRoutes;
  /** Called when a room is gone, or the person's list has one less. */
  changed(): void;
};

export type SelfDestructs = {
  /**
   * Plans how the words and files that the person left in a room are deleted as they leave it. Null when the room is not in their
   * list.
   */
  tidyUpPlan(roomId: string): TidyUpPlan | null;
  /** Looks whether the time of a room has come. */
  look(): void;
};

/** Some of the relays on which something may be left. */
type RelaysToTidy = DeletionPool & Pick<PoolView, 'describe' | 'close'>;

const SIGNER_MS = 5 * 60_000;

/**
 * Makes rooms destroy themselves when their time has come, as long as the person acts here: their own rooms, and those of the
 * others at this device.
 */
export function followSelfDestructs(
  person: Person,
  page: Page,
  { forgetting, rooms, ownRoutes, changed }: SelfDestructsNeeds,
): SelfDestructs {
  const { clock, seconds, stage, storage, relays, lock, lockIfFree, window, destructs, showStatus, store, nodes } =
    page;
  const { account, signal } = person;
  const date = createSettledDate({ clock, seconds, engineMs: () => window.performance.now() });
  /** The rooms in which the person has just been. */
  const wereOpen = new Set<string>();

  const openRooms = (roomId: string) =>
    [stage.shown, stage.docked].filter((room) => room !== null).filter((room) => roomIdOf(room) === roomId);

  async function leave(roomId: string): Promise<void> {
    for (const room of openRooms(roomId)) stage.close(room);
    await stage.settled();
  }

  const channel = new BroadcastChannel('quendle.room-tabs');
  const tabs = createRoomTabs({ channel, clock, isOpen: (roomId) => openRooms(roomId).length > 0, leave });

  const openPool: TidyUpPlanNeeds['openPool'] = ({ roomId, relays: named, visits }, node) => {
    const own = relays.pool(`room:${roomId}`, named);
    // while the room goes over a relay of the person's own, public ones hear nothing of it
    const pools: RelaysToTidy[] = own.ownRelay ? [own] : [own, relays.pool('default')];
    const poolOf = (url: string) =>
      pools.find((pool) => pool.describe().some((relay) => relay.url === url && relay.read && relay.write));
    // the person may only write to some relays, and whatever they wrote there has to be found
    const others = own.ownRelay ? [] : [...new Set([...named, ...ownRelays()])].filter((url) => !poolOf(url));
    if (others.length > 0) pools.push(relays.pool('tidy-up', others));
    const device = visits.at(-1)?.deviceSk;
    // the node's relay is opened here, because the room may not be open any more
    if (node && device && !poolOf(node.relay)) {
      pools.push(openNodeRoomRelay(node, localIdentity(device), 'room', { ...nodes.relays, allowed: () => true }));
    }
    function mustFind(url: string): DeletionPool {
      const pool = poolOf(url);
      if (!pool) throw new Error(`${url} is not used any more.`);
      return pool;
    }
    return {
      query: async (...question: Parameters<PoolView['query']>) => mustFind(question[0]).query(...question),
      publishQuietly: async (url: string, event: NostrEvent) => mustFind(url).publishQuietly(url, event),
      close() {
        for (const pool of pools) pool.close();
      },
    };
  };

  const ownRelays = () => relays.choices.effective('default').flatMap(({ url, write }) => (write ? url : []));

  /**
   * The account that signs for what is deleted. Only the person who acts here can sign; for the others it waits until they act.
   */
  function accountIn(
    own: PersonStore,
    pubkey: string | null,
    { roomId, secret }: DeletionMaterial,
  ): TidyUpAccount | null {
    if (pubkey === null || secret === null || !bookmarkOwners(own, roomId).includes(pubkey)) return null;
    // the signer gets only so long: an extension may ask the person, and other rooms wait for the end of this one
    async function askSigner<T>(ask: (signer: Signer, late: AbortSignal) => Promise<T>): Promise<T> {
      const { current } = account;
      if (current?.pubkey !== pubkey) throw new Error('Your Nostr account is not connected.');
      return inTime(clock, SIGNER_MS, 'Your signer has not answered.', (late) => ask(current.signer, late));
    }
    return {
      relays: ownRelays(),
      readPositions: readPositionsToDelete(deriveRoom(secret), pubkey, askSigner),
      forgetBookmark: async () => new BookmarkStore(own, pubkey).of(roomId).queued === null,
    };
  }

  function planNeeds(records: PersonStore, pubkey: string | null): TidyUpPlanNeeds {
    return {
      records,
      clock,
      date,
      lock,
      signal,
      tabs,
      leave,
      openPool,
      fetch: (...request) => window.fetch(...request),
      async makePublic(roomId) {
        if (ownRoutes.holder(roomId) !== null) throw new Error(WITHDRAW_FIRST.tidyUp);
        await ownRoutes.release(roomId);
      },
      settled: (roomId) => relays.settled(`room:${roomId}`),
      relaysOf: (roomId, hints) => relays.choices.meetingRelays(roomId, hints),
      accountIn: (room) => accountIn(records, pubkey, room),
      async forgetRoomData(roomId) {
        try {
          if (pubkey === acting()) rooms.bury(roomId);
          buryRoom(records, roomId, clock.nowMs());
        } catch (error) {
          // a full disk is no reason to leave the room readable here
          console.warn('The other devices of an account do not hear yet that a room is gone:', error);
        }
        await forgetting(records, pubkey).forgetRoomData(roomId);
      },
    };
  }

  const acting = () => account.remembered?.pubkey ?? null;
  const sweep = createSweep({
    storage,
    store,
    clock,
    date,
    seconds,
    tabs,
    leave,
    lockIfFree,
    planNeeds: (holder) => planNeeds(personStore(storage, holder), holder ?? acting()),
    progress(roomId, at) {
      changed();
      if (!wereOpen.has(roomId)) return;
      if (at === 'gone' || at === 'unfinished') wereOpen.delete(roomId);
      // a person who is in another room by now has nothing to do with this one there
      if (stage.shown) return;
      if (at === 'erased') {
        showStatus({ kind: 'done', text: '', insteadOf: DESTRUCT_STATUS.erasing.text });
        showDestructEffect(window.document, clock);
      } else if (at !== 'gone') showStatus(DESTRUCT_STATUS[at]);
    },
    gaveUp(silent) {
      if (silent.length > 0) showStatus({ kind: 'problem', text: gaveUpText(silent) });
    },
  });
  const stopListening = destructs.add((roomId, wasOpen) => {
    if (wasOpen) wereOpen.add(roomId);
    sweep.runPendingSelfDestructs(roomId);
  });
  for (const end of [stopListening, sweep.close, date.close, tabs.close]) person.onClose(end);

  return {
    look: () => sweep.runPendingSelfDestructs(),
    tidyUpPlan: (roomId) => tidyUpPlanFromSavedRoom(planNeeds(person.records, acting()), roomId),
  };
}
