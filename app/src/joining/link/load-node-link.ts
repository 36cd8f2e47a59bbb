import { wipe } from '../../../../lib/crypto/bytes.ts';
import type { Attempt } from '../../../../lib/flow/attempt.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { checkNodeAccess } from '../../../../lib/home-node/access.ts';
import { readLink } from '../../../../lib/home-node/any-link.ts';
import { hostOf, type NodeRoomDescriptor } from '../../../../lib/home-node/descriptor.ts';
import { nodeLinkState } from '../../../../lib/home-node/link.ts';
import { isGrantValid } from '../../../../lib/home-node/member-grant.ts';
import { LONGEST_WAIT_SECONDS } from '../../../../lib/home-node/wrap.ts';
import type { EventSigner } from '../../../../lib/nostr/event.ts';
import { createDeviceCredential } from '../../../../lib/room/credentials/device-credential.ts';
import { generateDeviceKeys, localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import type { NodeEnd } from '../../home-node/access-tracker.ts';
import { type AskNodeNeeds, askNode } from '../../home-node/ask-node.ts';
import { type LetSelfInNeeds, letSelfIn, letSelfInAgain } from '../../home-node/let-self-in.ts';
import { isSameMove } from '../../home-node/move/match.ts';
import { takeNewerNode } from '../../home-node/move/newer-node.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { keepOwnCredential } from '../../records/device-records.ts';
import { type NodeRoomRecord, nodeDeviceKey, readNodeRoom, saveNodeRoom } from '../../records/node-rooms.ts';
import { loadKnownRoom } from '../../records/saved-room.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import { roomEndedText } from '../../room/endings/end-texts.ts';
import type { RoomEnd } from '../../room/endings/room-ended.ts';
import { type AskAtDoorNeeds, type AskingPerson, askAtDoor } from '../asking/ask-at-door.ts';
import { endAtNode } from './end-at-node.ts';
import { namesFalseKeeper, namesOtherPeople } from './keeper-key.ts';
import { FALSE_KEEPER, type OpenedLink, OTHER_PEOPLE, UselessLinkError } from './useless-link.ts';

export type LoadNodeLinkNeeds = LetSelfInNeeds &
  AskAtDoorNeeds & {
    readonly relays: AskNodeNeeds['relays'];
    /** As whom the person goes into rooms. */
    participant(): string;
    ended(end: RoomEnd): void;
  };

export type LoadNodeLink = (attempt: Attempt, room: OpenedLink, node: NodeRoomDescriptor) => Promise<RoomAccess>;

const OTHER_RECORD = 'This room link names a different node record. Ask the keeper for the current link.';
const EARLY = 'This link was made in the future, by this computer’s clock. Set the clock, then try again.';
const NOT_CONNECTED = 'Reconnect the same Nostr account before asking to join this room.';

const leadOf = (node: NodeRoomDescriptor) =>
  `This room is hosted on ${hostOf(node)}. The room host can approve your request. The node sees your IP address.`;

const DAY_SECONDS = 24 * 60 * 60;

/** Gives the room on a home node to which a link leads. Whoever was not let in yet, or not for long, asks at its door. */
export function createLoadNodeLink(needs: LoadNodeLinkNeeds) {
  const { records, requests } = needs;
  const { clock } = requests;
  const now = () => nowSeconds(clock);

  async function ask(attempt: Attempt, node: NodeRoomDescriptor, who: AskingPerson): Promise<NodeRoomRecord> {
    const { participant, identity, name, signal, show } = who;
    if (!identity) throw new Error(NOT_CONNECTED);
    const deviceSk = nodeDeviceKey(records, node.room, participant);
    attempt.opened(() => wipe(deviceSk));
    const pass = await createPass(node, identity, deviceSk);
    show('sending');
    const sent = () => show('waiting');
    const { credential } = pass;
    const { relays } = needs;
    const admission = await askNode({ relays, requests, node, deviceSk, credential, name, signal, sent });
    keepOwnCredential(records, node.room, credential, pass.sealSk);
    const { secret, epochHint, grant } = admission;
    const record = { node, participant, secret, deviceSk, phase: 'active', grant, epochHint, startsAt: now() } as const;
    saveNodeRoom(records, record, now());
    return record;
  }

  /** The session goes on with it, so that the person signs once. */
  async function createPass({ room: roomId, endsAt }: NodeRoomDescriptor, identity: EventSigner, deviceSk: Uint8Array) {
    const { secretKey: sealSk, pubkey: seal } = generateDeviceKeys();
    const devicePubkey = localIdentity(deviceSk).pubkey;
    const expiresAt = Math.min(now() + DAY_SECONDS, endsAt ?? Number.POSITIVE_INFINITY);
    const terms = { identity, devicePubkey, roomId, expiresAt, now: now(), seal };
    return { credential: await createDeviceCredential(terms), sealSk };
  }

  /** Null when the device has to ask anew. */
  async function renewed(record: NodeRoomRecord): Promise<NodeRoomRecord | null> {
    const { node, grant, deviceSk, participant } = record;
    if (!grant || isGrantValid(grant, now())) return record;
    const access = await checkNodeAccess(requests, node, grant, localIdentity(deviceSk)).catch(() => null);
    if (access?.state === 'active') {
      const longer = { ...record, grant: access.grant };
      saveNodeRoom(records, longer, now());
      return longer;
    }
    if (access) end(node, access);
    const own = await letSelfInAgain(needs, node, participant);
    return own && { ...record, grant: own };
  }

  function end(node: NodeRoomDescriptor, access: NodeEnd): void {
    const over = endAtNode(node, access, now());
    if (!over) return;
    needs.ended(over);
    throw new UselessLinkError('This device no longer has access to the room.');
  }

  return async (...[attempt, room, node]: Parameters<LoadNodeLink>): ReturnType<LoadNodeLink> => {
    const { room: roomId, endsAt, existing } = node;
    const link = nodeLinkState(room.link, now());
    if (link?.state === 'early') throw new Error(EARLY);
    if (namesFalseKeeper(records, roomId, node.authority)) throw new UselessLinkError(FALSE_KEEPER);
    if (namesOtherPeople(records, roomId, { policy: existing?.policy ?? null })) {
      throw new UselessLinkError(OTHER_PEOPLE);
    }
    if (endsAt !== undefined && endsAt <= now()) {
      // anybody can sign a link that names this room and an end for it
      const isKeeper = readLink(loadKnownRoom(records, roomId)?.link ?? '')?.authority === node.authority;
      if (isKeeper) needs.ended({ roomId, how: 'time', at: endsAt, destruct: existing?.destruct ?? true });
      throw new UselessLinkError(roomEndedText(endsAt));
    }
    takeNewerNode(records, node, needs.participant(), now());
    const kept = readNodeRoom(records, roomId, needs.participant(), now());
    const isOther = kept && kept.node.event.id !== node.event.id && !isSameMove(kept.node, node);
    if (isOther) throw new UselessLinkError(OTHER_RECORD);
    const own = kept?.phase === 'creating' ? await attempt.step(letSelfIn(needs, kept)) : kept;
    // whoever comes by this link goes where the room has moved
    if (own?.source) saveNodeRoom(records, { ...own, source: { ...own.source, activated: true } }, now());
    const door = { room, lead: leadOf(node), lastsSeconds: LONGEST_WAIT_SECONDS };
    const record =
      (own && (await attempt.step(renewed(own)))) ??
      (await askAtDoor(needs, attempt, door, (who) => ask(attempt, node, who)));
    const saved = rememberRoom(records, {
      roomId,
      link: room.link,
      openedAt: now(),
      startsAt: record.startsAt,
      ...(endsAt !== undefined && { endsAt }),
      destruct: existing?.destruct ?? true,
    });
    return { ...accessToNode(record), name: saved.name ?? null, asked: record !== own };
  };
}

/** The keys stay those of the record. */
export const accessToNode = ({ node, secret, epochHint, authoritySk, name }: NodeRoomRecord): RoomAccess => ({
  roomId: node.room,
  secret,
  authority: node.authority,
  invitation: null,
  inviterSk: null,
  node,
  reached: epochHint,
  policy: node.existing?.policy ?? null,
  relays: [node.relay],
  iceUrls: node.iceUrls,
  name: name ?? null,
  endsAt: node.endsAt ?? null,
  destruct: node.existing?.destruct ?? true,
  startedHere: authoritySk !== undefined,
});
