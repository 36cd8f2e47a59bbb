import type { Attempt } from '../../../../lib/flow/attempt.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { invitationOf, parseLink } from '../../../../lib/home-node/any-link.ts';
import { areOnThisComputer, cleanRelayUrls } from '../../../../lib/nostr/relay-url.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { isClosedTo } from '../../../../lib/room/access/room-policy.ts';
import { requestDelegatedAdmission } from '../../../../lib/room/invitations/admission-asker.ts';
import { InvitationNotFoundError } from '../../../../lib/room/invitations/group-admission.ts';
import { invitationAuthority } from '../../../../lib/room/invitations/invitation.ts';
import type { RoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import {
  mergeStorageNodeList,
  readRoomStorageNodes,
  type StorageNodeList,
  saveRoomStorageNodes,
  storageNodeListFromInvitation,
} from '../../files/group-storage/storage-node-list.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { KEY_REPLACED } from '../../records/approved-rooms.ts';
import { guestInChat } from '../../records/participant-key.ts';
import { hasRotatedRoom, readRotatedRoomAccess } from '../../records/rotated-rooms.ts';
import { listRoomRecords, loadKnownRoom } from '../../records/saved-room.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';
import { roomEndedText } from '../../room/endings/end-texts.ts';
import type { RoomEnd } from '../../room/endings/room-ended.ts';
import type { AskOwner } from '../asking/ask-owner.ts';
import type { AskToJoin, PersonalLink } from '../asking/ask-to-join.ts';
import { fetchGroupInvitation } from './group-invitation.ts';
import { keepAccess } from './keep-access.ts';
import { namesFalseKeeper, namesOtherPeople } from './keeper-key.ts';
import { type Admission, admittedByDelegate, type createKnownAdmissions } from './known-admission.ts';
import type { LoadNodeLink } from './load-node-link.ts';
import type { LookupRelays } from './lookup-relays.ts';
import type { Pairing } from './pairing-link.ts';
import { FALSE_KEEPER, type OpenedLink, OTHER_PEOPLE, UselessLinkError } from './useless-link.ts';

export type LoadLinkNeeds = {
  readonly store: PersonStore;
  readonly clock: Clock;
  /** As whom the person goes into rooms. */
  participant(): string;
  /** What this device has kept of an invitation, or null. */
  readonly known: ReturnType<typeof createKnownAdmissions>;
  readonly lookup: LookupRelays;
  openPool(relays: readonly string[]): Transport;
  /** For links that open nothing by themselves. */
  readonly askToJoin: AskToJoin;
  /** For those that only the room's owner can open. */
  readonly askOwner: AskOwner;
  /** For rooms that live on a home node. */
  readonly loadNodeLink: LoadNodeLink;
  /** Tells the person what they are waiting for. */
  say(progress: string): void;
  /** A room is over. */
  ended(end: RoomEnd): void;
};

const OTHER_ROOM = 'This invitation opened a different room. Ask the sender to correct it before continuing.';
/** `npm start` brings a relay of its own, which no other computer finds. */
const ON_ANOTHER_COMPUTER =
  'Only windows on the computer that made this link can open it. Ask for one of a room that was started with “npm start -- --online”.';
const FOR_OTHERS = 'Only the people of this chat can open it. If you are one of them, sign in first.';

type Loaded = Admission & {
  readonly asked?: boolean;
  readonly relays?: readonly string[];
  readonly storage?: StorageNodeList | null;
};

/**
 * Gives the room that a link leads to, and remembers it on this device. Whoever was in the room before needs no answer from
 * anybody for it.
 */
export function createLoadLink(needs: LoadLinkNeeds) {
  const { store, clock } = needs;

  async function admissionOf(attempt: Attempt, link: RoomLink, room: OpenedLink): Promise<Loaded> {
    const { invitation } = link;
    if (!invitation) return { roomSecret: link.secret };
    const known = needs.known(invitation);
    if (known) return known;
    const relays = link.relays.length ? link.relays : needs.lookup.own();
    // a relay that cannot be there is not waited for
    if (areOnThisComputer(relays) && !needs.lookup.own().some((own) => areOnThisComputer([own]))) {
      throw new UselessLinkError(ON_ANOTHER_COMPUTER);
    }
    const personal = { invitation, relays, room };
    if (invitation.persistent) return askRelays(attempt, personal);
    const { ownerApprovedRoom } = invitation;
    const admission = await (ownerApprovedRoom === undefined
      ? askSomebody(attempt, personal)
      : askOwner(attempt, ownerApprovedRoom, { ...personal, address: room.link }, link));
    return { ...admission, asked: true, relays };
  }

  async function askRelays(attempt: Attempt, { invitation, relays }: PersonalLink): Promise<Loaded> {
    const transport = needs.openPool(relays);
    try {
      const found = await fetchGroupInvitation(attempt, { invitation, relays, transport }, needs).catch((error) => {
        const isElsewhere = error instanceof InvitationNotFoundError && areOnThisComputer(relays);
        throw isElsewhere ? new Error(ON_ANOTHER_COMPUTER) : error;
      });
      const { secret, endsAt, destruct, relays: signed } = found.admission;
      const admission = { roomSecret: secret, ends: endsAt ?? undefined, destruct: destruct || undefined };
      // the room is where its link and its invitation were found, unless that says otherwise
      const storage = storageNodeListFromInvitation(found.admission);
      return { ...admission, storage, relays: signed ?? [...relays, ...found.furtherRelays] };
    } finally {
      transport.close();
    }
  }

  async function askOwner(attempt: Attempt, roomId: string, personal: Parameters<AskOwner>[2], link: RoomLink) {
    // before: whoever follows an owner does it for good
    requireSamePeople(roomId, link);
    const newOwner = loadKnownRoom(store, roomId) !== null && !hasRotatedRoom(store, roomId);
    return needs.askOwner(attempt, roomId, { ...personal, newOwner });
  }

  function requireSamePeople(roomId: string, link: RoomLink): void {
    if (namesOtherPeople(store, roomId, link)) throw new UselessLinkError(OTHER_PEOPLE);
  }

  async function askSomebody(attempt: Attempt, link: PersonalLink): Promise<Admission> {
    return admittedByDelegate(await needs.askToJoin(attempt, link, requestDelegatedAdmission));
  }

  /**
   * Any member, and whoever was removed, can make a link of their own and say anything by it: that the room has reached a key that
   * nobody has, say. Whoever needs nobody to come in does not follow them.
   */
  function ownWayIn(roomId: string, { invitation }: RoomLink): string | null {
    const saved = loadKnownRoom(store, roomId);
    const listed = saved?.endedAt === undefined ? invitationOf(saved?.link ?? '') : null;
    if (!saved || !listed || !invitation || invitation.inviter === invitationAuthority(invitation)) return null;
    return needs.known(listed) ? saved.link : null;
  }

  /**
   * The program may have ended before the list had the link to the room's new key. Without it, the owner could not come back: no other
   * person has that link yet.
   */
  function linkToNewKey(roomId: string, address: string): string | null {
    if (loadKnownRoom(store, roomId)?.link !== address) return null;
    return readRotatedRoomAccess(store, roomId, needs.participant())?.link ?? null;
  }

  /** Whoever has the link could read along without being there. */
  function isForOthers(roomId: string, { policy }: RoomLink, pairing: Pairing | null): boolean {
    // links of older versions don't say whose device they add
    if (pairing?.person === null) return false;
    const joinedAs = loadKnownRoom(store, roomId)?.joinedAs;
    const guest = guestInChat(store, roomId)?.participant;
    return isClosedTo(policy, [needs.participant(), joinedAs, guest, pairing?.person]);
  }

  async function load(attempt: Attempt, room: OpenedLink, pairing: Pairing | null = null): Promise<RoomAccess> {
    const address = room.link;
    const written = parseLink(address);
    if (written.node) return needs.loadNodeLink(attempt, room, written.node);
    const link = { ...written, relays: cleanRelayUrls(written.relays) };
    const admission = await admissionOf(attempt, link, room);
    const { roomSecret, ends, inviterSk, asked = false, approved: approval, relays } = admission;
    const { roomId } = deriveRoom(roomSecret);
    if (!approval && hasRotatedRoom(store, roomId)) {
      const present = linkToNewKey(roomId, address);
      if (present === null) throw new UselessLinkError(KEY_REPLACED);
      return load(attempt, { link: present, show: room.show });
    }
    if (!approval && namesFalseKeeper(store, roomId, link.authority)) throw new UselessLinkError(FALSE_KEEPER);
    if (link.policy?.members && isListedAsAnother(store, roomId, address)) throw new UselessLinkError(OTHER_ROOM);
    requireSamePeople(roomId, link);
    if (isForOthers(roomId, link, pairing)) throw new UselessLinkError(FOR_OTHERS);
    const own = asked && !approval ? ownWayIn(roomId, link) : null;
    if (own !== null) return load(attempt, { link: own, show: room.show });
    const now = nowSeconds(clock);
    // a link that nobody was asked about may have been replaced since: the one in the list stays
    const kept = link.invitation && !approval && !relays ? loadKnownRoom(store, roomId)?.link : undefined;
    const terms = { endsAt: ends ?? null, destruct: admission.destruct ?? false };
    const saved = rememberRoom(store, { roomId, link: kept ?? address, openedAt: now, ...terms });
    const { endsAt = null, destruct = false } = saved;
    const storage = admission.storage && mergeStorageNodeList(readRoomStorageNodes(store, roomId), admission.storage);
    if (storage) saveRoomStorageNodes(store, roomId, storage);
    if (endsAt !== null && endsAt <= now) {
      needs.ended({ roomId, how: 'time', at: endsAt, destruct });
      throw new UselessLinkError(roomEndedText(endsAt));
    }
    const access: RoomAccess = {
      roomId,
      secret: roomSecret,
      authority: link.authority,
      invitation: link.invitation,
      inviterSk: inviterSk ?? null,
      delegate: admission.delegate,
      reached: admission.reached,
      approved: approval,
      asked,
      policy: link.policy,
      relays: relays ?? link.relays,
      iceUrls: link.iceUrls,
      name: saved.chatLabel ?? saved.name ?? null,
      endsAt,
      destruct,
      startedHere: inviterSk !== undefined,
    };
    keepAccess(needs, access);
    return access;
  }
  return load;
}

/** Whoever invites to a private chat says which room it is, before anybody can know. */
const isListedAsAnother = (store: PersonStore, roomId: string, link: string): boolean =>
  listRoomRecords(store).some((room) => room.link === link && room.roomId !== roomId);
