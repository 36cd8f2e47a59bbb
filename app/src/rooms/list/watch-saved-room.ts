import { wipe } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { parseLink } from '../../../../lib/home-node/any-link.ts';
import type { NodeAsk } from '../../../../lib/home-node/ask.ts';
import { cleanRelayUrls } from '../../../../lib/nostr/relay-url.ts';
import { isClosedTo, isPrivateChat } from '../../../../lib/room/access/room-policy.ts';
import { deriveRoom, type RoomKeys } from '../../../../lib/room/room-keys.ts';
import type { BlockList } from '../../../../lib/session/session-options.ts';
import type { Person } from '../../account/person.ts';
import { doorOfWatchedRoom } from '../../home-node/door-of-watched-room.ts';
import { keepNodeRoom } from '../../home-node/keep-node-room.ts';
import { shareDesk } from '../../home-node/shared-desk.ts';
import { createKeptKeys } from '../../joining/enter/kept-keys.ts';
import { endOfHome } from '../../joining/link/end-at-node.ts';
import { keeperKey } from '../../joining/link/keeper-key.ts';
import { createKnownAdmissions } from '../../joining/link/known-admission.ts';
import type { Page } from '../../open/page.ts';
import { createApprovedRooms } from '../../records/approved-rooms.ts';
import {
  accountOfDeviceKey,
  keptDeviceKey,
  otherDeviceKeys,
  ownCredential,
  ownSealKeys,
  pairedCredential,
} from '../../records/device-records.ts';
import { watchedSince } from '../../records/late-messages.ts';
import { guestBefore } from '../../records/participant-key.ts';
import { hasRotatedRoom, isAccessReplaced } from '../../records/rotated-rooms.ts';
import { isInList, type SavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { RoomEnd } from '../../room/endings/room-ended.ts';
import { keptAppearance } from '../room-appearance.ts';
import { awaitEnd } from './await-end.ts';
import { confirmArrivals } from './confirm-arrivals.ts';
import { createRoomWatch, type RoomWatch, type WatchingDevice } from './room-watch.ts';

export type WatchingPage = Pick<Page, 'storage' | 'store' | 'clock' | 'random' | 'lock' | 'keeperDesk' | 'archives'> & {
  readonly relays: Pick<Page['relays'], 'pool'>;
  readonly nodes: Pick<Page['nodes'], 'open'>;
};

export type SavedRoomWatchNeeds = {
  readonly blocked?: BlockList;
  /** The key as which the person goes into rooms that are new to them. */
  participant(): string;
  /** Called when there is other news. */
  changed(): void;
  /** Called when the room was saved anew, because it is over or has lost its name. */
  resaved(): void;
  ended(end: RoomEnd): void;
  /**
   * Called when a guest who never was there asks to come into a room that the person keeps. Gives what is to be called when they
   * no longer wait.
   */
  knocked(guest: NodeAsk): () => void;
};

export type SavedRoomWatch = {
  readonly watch: RoomWatch;
  readonly participant: string;
  /** The person's key in the room from before they signed in. */
  readonly guest: string | null;
  readonly keys: RoomKeys;
  /** Whether it is a private chat between the person and one other. */
  readonly isPrivate: boolean;
  /** Whether another window has replaced the key by which the watch goes. */
  isReplaced(): boolean;
  close(): void;
};

/** Looks into a saved room, and keeps what it learns for the next visit. Null when this device would have to be let in. */
export function watchSavedRoom(
  saved: SavedRoom,
  person: Pick<Person, 'records' | 'pubkey' | 'name' | 'account'>,
  page: WatchingPage,
  needs: SavedRoomWatchNeeds,
): SavedRoomWatch | null {
  const { records: store } = person;
  const { clock, random, archives } = page;
  const { roomId, joinedAs: participant = needs.participant(), readAt } = saved;
  const member = accountOfDeviceKey(store, roomId) ?? participant;
  const guest = guestBefore(store, roomId, participant);
  const approved = createApprovedRooms({ store, clock, lock: page.lock });
  const { invitation, secret, policy, relays, authority, node } = parseLink(saved.link);
  if (isClosedTo(policy, [participant, needs.participant()])) return null;
  const known = createKnownAdmissions({ store, clock, approved, participant: () => participant });
  const home = node && page.nodes.open(person, roomId, participant);
  const ownSecret = home?.secret ?? secret;
  const admission = invitation ? known(invitation) : ownSecret && { roomSecret: ownSecret };
  if (!admission || (!admission.approved && hasRotatedRoom(store, roomId))) return null;

  const { roomSecret } = admission;
  const isListed = () => isInList(page.storage, person, roomId);
  const keys = createKeptKeys({ isListed, store, clock, approved, archives }, roomId, admission.approved);
  const device = deviceIn(store, roomId, participant, nowSeconds(clock));
  // the owner of a room with an approved key hands it out by hand
  const authoritySk =
    authority !== null && !admission.approved
      ? keeperKey(store, member, { roomId, authority, inviterSk: admission.inviterSk ?? null })
      : null;
  const transport = page.relays.pool(`room:${roomId}`, cleanRelayUrls(relays));
  const ended = (end: RoomEnd) => {
    needs.ended(end);
    needs.resaved();
  };
  let stopNotices = () => {};
  function awaitNotice(): void {
    stopNotices();
    stopNotices = awaitEnd(saved, page, ended);
  }

  const isOnNode = home !== null && !home.node.existing;
  const desk = shareDesk(page.keeperDesk(roomId, false));
  const watch = createRoomWatch({
    room: {
      isOnNode,
      secret: roomSecret,
      policy: policy ?? undefined,
      authority: authority ?? undefined,
      endsAt: saved.endsAt,
      epoch: keys.epoch,
      people: keys.people,
    },
    transport,
    clock,
    random,
    device,
    keeper: authoritySk ? { authoritySk, desk } : undefined,
    participant,
    member,
    guest,
    since: watchedSince(saved),
    archive: archives.of(roomId, store),
    blocked: needs.blocked,
    selfName: person.name({ roomId, participant }),
    kept: keptAppearance(store, roomId, needs.resaved),
    // the person asks for a key that this device lacks when they open the room
    on: {
      change: needs.changed,
      epoch: (kept) => orWarn(keys.moved(kept)),
      keyInUse: keys.inUse,
      people: keys.seen,
      removed: () => orWarn(keys.removed()),
      closed: ({ destruct = false }) => ended({ roomId, how: 'byKeeper', at: nowSeconds(clock), destruct }),
      unreachable: awaitNotice,
    },
  });
  if (!device) awaitNotice();
  const stopHearing = home?.onOver((access) => {
    const end = endOfHome(home, access);
    if (end) ended(end);
  });
  if (home && authoritySk) {
    desk.whileSitting(() => {
      const door = doorOfWatchedRoom(clock, needs.knocked);
      const keeper = keepNodeRoom({
        home,
        pool: transport,
        authoritySk,
        secret: roomSecret,
        room: watch,
        isBlocked: (person) => needs.blocked?.has(person) === true,
        door,
      });
      return () => {
        door.close();
        keeper.close();
      };
    });
  }
  const confirming = { store, settings: page.store, clock, random, roomId, participant, readAt };
  const stopConfirming = watch.chat && confirmArrivals(watch.chat, confirming);
  return {
    watch,
    participant,
    guest,
    keys: deriveRoom(roomSecret),
    isPrivate: isPrivateChat(policy, participant),
    isReplaced: () => isAccessReplaced(store, roomId, admission.approved?.participant),
    close() {
      stopHearing?.();
      stopNotices();
      stopConfirming?.();
      watch.close();
      transport.close();
      const { inviterSk, delegate } = admission;
      const ofDevice = device ? [device.deviceSk, ...(device.otherSks ?? [])] : [];
      for (const key of [roomSecret, authoritySk, inviterSk, delegate?.delegateSk, ...ofDevice]) wipe(key);
    },
  };
}

/** The device as it was known in the room. Null when the person has not been there for long, or never. */
function deviceIn(store: PersonStore, roomId: string, participant: string, now: number): WatchingDevice | null {
  const deviceSk = keptDeviceKey(store, roomId, now);
  const passes = [pairedCredential(store, roomId, now), ownCredential(store, roomId, now)];
  return (
    deviceSk && {
      deviceSk,
      otherSks: otherDeviceKeys(store, roomId),
      sealSks: () => ownSealKeys(store, roomId),
      credential: passes.find((pass) => pass?.pubkey === participant) ?? null,
    }
  );
}

const orWarn = (keeping: Promise<void>): void =>
  void keeping.catch((error) => console.warn('What became of a room’s key could not be kept:', error));
