import { every, nowSeconds, pause } from '../../../lib/flow/clock.ts';
import { createTurns } from '../../../lib/flow/turns.ts';
import { untilAborted } from '../../../lib/flow/until-aborted.ts';
import { GIFT_WRAP_KIND } from '../../../lib/gift-wrap/layers.ts';
import { createNodeAnswer, type NodeAsk, readNodeAsk } from '../../../lib/home-node/ask.ts';
import { enrolNodeRoom, postNodeGroupEvent } from '../../../lib/home-node/hosting.ts';
import { readRoomAccess } from '../../../lib/home-node/member-grant.ts';
import { AHEAD_SECONDS, MONTH_SECONDS } from '../../../lib/home-node/node-event.ts';
import { NodeRequestError } from '../../../lib/home-node/request-error.ts';
import { openNodeRoomRelay } from '../../../lib/home-node/room-relay.ts';
import { LONGEST_WAIT_SECONDS } from '../../../lib/home-node/wrap.ts';
import type { NodeGrant } from '../../../lib/node-grants/access-event.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { NoRelayReachedError } from '../../../lib/nostr/relay-publisher.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { RecentMap } from '../../../lib/recent-map.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { accountHeardAt } from '../records/account-heard.ts';
import { readNodePairing } from '../records/node-pairing.ts';
import { readRoomOwnerRecord, roomOwnerRecordAdds, saveRoomOwnerRecord } from '../records/room-owner.ts';
import { holdEarlyEvents } from './early-events.ts';
import { createNodeLedger, type NodeLedger } from './ledger.ts';
import { keepOldRelays } from './move/old-relays.ts';
import type { NodeRoom, NodeRoomPool } from './node-room.ts';

/** The room as a session or a watch knows it. */
export type KeptRoom = {
  readonly epoch: number;
  letIn(participant: string): void;
  readonly removed: ReadonlySet<string>;
  missedRemovals(people: readonly string[]): void;
};

/** Decides about a guest who never was in the room, or about a member whom another computer may have removed. */
export type NodeDoor = {
  /** `refuse` tells them so. `warning` is for the keeper who decides. */
  ask(guest: NodeAsk, refuse: () => Promise<void>, warning?: string): Promise<boolean>;
  /** A guest who was let in may come, or cannot, for a reason that the keeper should read. */
  settled(guest: NodeAsk, problem: string | null): void;
};

export type NodeKeeperNeeds = {
  readonly home: NodeRoom;
  readonly pool: Pick<NodeRoomPool, 'connected' | 'onConnection'>;
  /** The caller wipes these two, after the end. */
  readonly authoritySk: Uint8Array;
  readonly secret: Uint8Array;
  readonly room: KeptRoom;
  isBlocked(participant: string): boolean;
  readonly door: NodeDoor;
  /** The account has other people to tell its other devices of. */
  ownerChanged?(): void;
  /** To be told to the owner's other computers. */
  granted?(event: NostrEvent): void;
  /** What they have told of a device that has said nothing in the room yet. */
  grantsOfOthers?(device: string): readonly NostrEvent[];
};

export interface NodeKeeper {
  /** To be told when somebody was removed. */
  look(): void;
  /** Another computer of the owner says whom it has let in. */
  take(event: NostrEvent, participant: string): void;
  close(): void;
}

const LOOK_MS = 60_000;
const ANSWER_AGAIN_MS = 5000;
const REPEAT_MS = 24 * 60 * 60 * 1000;
const DAY_SECONDS = 24 * 60 * 60;
const NO = Promise.resolve(false);
const MAYBE_REMOVED =
  'They have been in this room. This computer was off for a month, and cannot tell yet whether you have removed them since.';
const MOST_REMEMBERED = 4096;

/** Lets people into a room on a node, takes that back from whoever was removed, and tells the node again what it may have forgotten. */
export function keepNodeRoom(needs: NodeKeeperNeeds): NodeKeeper {
  const { home, pool, authoritySk, secret, room, door, isBlocked } = needs;
  const { node, participant: account, needs: own } = home;
  const { ledgers } = own;
  const { clock } = own.requests;
  const now = () => nowSeconds(clock);
  const ended = new AbortController();
  const { signal } = ended;
  const requests = { ...own.requests, signal };
  const authority = localIdentity(authoritySk);
  const seen = new RecentMap<string, true>(MOST_REMEMBERED);
  /** The members about whom the owner has decided while this computer did not know whether they were removed. */
  const decided = new RecentMap<string, true>(MOST_REMEMBERED);
  /** What the node has not confirmed, by device. */
  const unposted = new Map<string, NodeGrant>();
  /** By other computers of the owner. */
  const told: { readonly event: NostrEvent; readonly participant: string }[] = [];
  let ledger: NodeLedger | null = null;
  let repeatedAt = Number.NEGATIVE_INFINITY;
  let lookedAt = Number.NEGATIVE_INFINITY;
  let awakeSince = 0;
  let oldRelays: ReturnType<typeof keepOldRelays> = null;
  const queue = createTurns();

  /** One after the other, so that none writes over what another has just noted. */
  const inTurn = <T>(work: (ledger: NodeLedger) => Promise<T>): Promise<T> =>
    queue(async () => {
      ledger ??= await openLedger();
      signal.throwIfAborted();
      return work(ledger);
    });

  async function openLedger(): Promise<NodeLedger> {
    const kept = await ledgers.get(node.room);
    const opened = createNodeLedger(node, authoritySk, kept === null ? null : parseJson(kept));
    opened.learn([account]);
    return opened;
  }

  const ownerRecord = () => readRoomOwnerRecord(own.records, node.room, account);

  /** Those of whom the room tells, and those of whom only the account does: a new computer may not have heard of every change of key. */
  const peopleOut = () =>
    [...new Set([...room.removed, ...(ownerRecord()?.removed ?? [])])].filter((person) => person !== account);
  const isOut = (person: string) => peopleOut().includes(person);

  /** What the account's other computers have to know goes with its bookmark. */
  async function save(from: NodeLedger, removed: readonly string[] = []): Promise<void> {
    await ledgers.write(new Map([[node.room, JSON.stringify(from.snapshot(now()))]]));
    const owner = ownerRecord();
    if (!owner) return;
    const next = { ...owner, members: from.members, removed };
    saveRoomOwnerRecord(own.records, node.room, account, next);
    if (roomOwnerRecordAdds(owner, next)) needs.ownerChanged?.();
  }

  async function post(from: NodeLedger, grant: NodeGrant): Promise<void> {
    unposted.set(grant.device, grant);
    try {
      await postNodeGroupEvent(requests, node, grant.event, authority).catch(async (error) => {
        if (!(await enrolAgain(error))) throw error;
        await postNodeGroupEvent(requests, node, grant.event, authority);
      });
    } catch (error) {
      if (isGrantedByOther(error)) {
        unposted.delete(grant.device);
        // another computer of the owner was quicker
        from.drop(grant);
        takeTold(from);
        await save(from);
      }
      throw error;
    }
    unposted.delete(grant.device);
    if (grant.status === 'active') needs.granted?.(grant.event);
  }

  const takeTold = (from: NodeLedger): boolean =>
    told.filter(({ event, participant }) => from.take(event, participant, now())).length > 0;

  /** The node may have lost its disk. */
  async function enrolAgain(error: unknown): Promise<boolean> {
    const pairing = readNodePairing(own.records, account);
    const owner = own.owner();
    const isUnknown = error instanceof NodeRequestError && error.code === 'unknown-room';
    if (!isUnknown || !owner || pairing?.serviceKey !== node.serviceKey) return false;
    await enrolNodeRoom(requests, pairing, node, owner);
    return true;
  }

  /**
   * Whether this computer knows whom the owner has removed on another one. The room tells each removal for a month. After a longer time
   * only the account can, and a signer that is away tells nothing.
   */
  function knowsRemovals({ removalsKnownAt }: NodeLedger): boolean {
    const known = [removalsKnownAt, home.startsAt, accountHeardAt(own.records, account)];
    // the clock may have been ahead at the time
    return known.some((at) => at <= now() + AHEAD_SECONDS && at > now() - MONTH_SECONDS);
  }

  /** At first, this computer may not have heard what the room tells of the time while it was off or asleep. */
  function mayRenew(from: NodeLedger): boolean {
    const at = clock.steadyMs();
    if (at > lookedAt + 2 * LOOK_MS) awakeSince = at;
    lookedAt = at;
    return at >= awakeSince + LOOK_MS && pool.connected === true && knowsRemovals(from);
  }

  /**
   * A room of which the account knows a removal that this computer has not read has another key by now. This computer then waits for it,
   * and lets no guest in: under the old key, the two would be alone.
   */
  function compareWithRoom(): void {
    // members of a room that has moved here hand on its key
    if (!node.existing) room.missedRemovals(peopleOut());
    signal.throwIfAborted();
  }

  async function bringUpToDate(from: NodeLedger): Promise<void> {
    const owner = ownerRecord();
    from.learn(owner?.members ?? []);
    const gone = peopleOut();
    compareWithRoom();
    from.take(home.grant.event, account, now());
    // before anything is renewed that another computer has taken back
    const isSure = mayRenew(from);
    const changed = [...from.remove(gone, now()), ...(isSure ? from.renew(now()) : [])];
    const isNoted = isSure && Math.abs(now() - from.removalsKnownAt) >= DAY_SECONDS;
    if (isNoted) from.noteRemovalsKnown(now());
    for (const member of from.members) room.letIn(member);
    if (clock.steadyMs() >= repeatedAt + REPEAT_MS) {
      repeatedAt = clock.steadyMs();
      for (const { grant } of from.grants) unposted.set(grant.device, grant);
    }
    for (const grant of changed) unposted.set(grant.device, grant);
    // people may be out of whose devices this computer has never heard
    const isNews = owner !== null && roomOwnerRecordAdds(owner, { ...owner, removed: gone });
    if (changed.length > 0 || isNews || isNoted) await save(from, gone);
    for (const grant of [...unposted.values()]) {
      if (grant.expiration > now()) await post(from, grant).catch(failed);
      else unposted.delete(grant.device);
    }
  }

  const failed = (error: unknown) =>
    signal.aborted || console.warn('A home node has not heard who may be in a room, and will be told again:', error);

  const asked = openNodeRoomRelay(node, authority, 'ask', { ...own.relays, allowed: () => !signal.aborted });

  const answer = async (request: NostrEvent, grant?: NostrEvent) => {
    const admission = grant && { roomSecret: secret, epochHint: room.epoch, grant };
    await asked.publish(createNodeAnswer({ node, authoritySk, request, now: now(), ...(admission && { admission }) }));
  };

  async function admit(from: NodeLedger, { participant, device }: NodeAsk): Promise<NostrEvent> {
    // the question proves whose device it is
    for (const event of needs.grantsOfOthers?.(device) ?? []) from.take(event, participant, now());
    const given = from.admit(participant, device, now());
    await save(from);
    try {
      await post(from, given);
      return given.event;
    } catch (error) {
      if (isGrantedByOther(error)) return from.stopgap(device, now());
      throw error;
    }
  }

  const hear = (request: NostrEvent) => void receive(request).catch(failed);
  const early = holdEarlyEvents(clock, hear);

  async function receive(request: NostrEvent): Promise<void> {
    if (signal.aborted || seen.has(request.id)) return;
    const guest = readNodeAsk({ node, authoritySk, event: request, now: Math.max(now(), request.created_at) });
    if (guest && early.holdBack(request, request.created_at - AHEAD_SECONDS - now())) return;
    seen.set(request.id, true);
    if (!guest || isOut(guest.participant)) return;
    if (!(await mayComeIn(guest, request))) return;
    try {
      const grant = await inTurn((from) => admit(from, guest));
      room.letIn(guest.participant);
      // they ask for the room's key at once, and nobody would hear it before
      await connected();
      await answer(request, grant);
      door.settled(guest, null);
    } catch (error) {
      if (signal.aborted) return;
      if (isForNow(error)) {
        // the relay does not pass on their question again
        seen.delete(request.id);
        clock.later(() => hear(request), ANSWER_AGAIN_MS);
        return;
      }
      console.warn('Somebody could not be let into a room on a home node:', error);
      door.settled(guest, error instanceof Error ? error.message : String(error));
    }
  }

  async function mayComeIn(guest: NodeAsk, request: NostrEvent): Promise<boolean> {
    const { participant } = guest;
    const [isMember, isSure] = await inTurn(async (from) => [from.members.includes(participant), knowsRemovals(from)]);
    compareWithRoom();
    if (isMember && (isSure || decided.has(participant))) return true;
    // members whom the owner has blocked for themselves stay in the room, and do not notice it
    const isBlockedHere = isBlocked(participant);
    if (isBlockedHere && !isMember) return false;
    const refused = new AbortController();
    const refuse = () => {
      refused.abort();
      return answer(request);
    };
    const isLetIn = isBlockedHere ? NO : door.ask(guest, refuse, isMember ? MAYBE_REMOVED : undefined);
    const isKnown = isMember ? untilKnown(guest, refused.signal) : NO;
    const mayCome = await Promise.race([isLetIn.then((yes) => yes || isKnown), isKnown.then((yes) => yes || isLetIn)]);
    if (mayCome) decided.set(participant, true);
    return mayCome;
  }

  /** Members need not wait for the owner's answer once the account has told who was removed. */
  async function untilKnown({ participant, expiresAt }: NodeAsk, refused: AbortSignal): Promise<boolean> {
    while (!signal.aborted && !refused.aborted && now() < expiresAt) {
      if (await inTurn(async (from) => knowsRemovals(from))) {
        compareWithRoom();
        return !isOut(participant);
      }
      await pause(clock, ANSWER_AGAIN_MS);
    }
    return false;
  }

  async function connected(): Promise<void> {
    if (pool.connected) return;
    let stop = () => {};
    const isUp = new Promise<void>((resolve) => {
      stop = pool.onConnection(() => pool.connected && resolve());
    });
    await untilAborted(isUp, signal).finally(stop);
  }

  function lookAfterOldRelays(): void {
    if (oldRelays?.isCurrent(room.epoch) === false) {
      oldRelays.close();
      oldRelays = null;
    }
    oldRelays ??= keepOldRelays({ home, authoritySk, clock });
    void oldRelays?.look();
  }

  function look(): void {
    lookAfterOldRelays();
    if (asked.health()[0]?.authentication === 'failed') asked.reconnect();
    void inTurn(bringUpToDate).catch(failed);
  }

  const asks = { kinds: [GIFT_WRAP_KIND], '#p': [node.authority], since: now() - LONGEST_WAIT_SECONDS };
  asked.subscribe([asks], hear);
  const stopLooking = every(clock, LOOK_MS, look);
  look();
  return {
    look,
    take(event, participant) {
      // anybody in the room can send one, again and again
      const isKnown = told.some((each) => each.event.id === event.id);
      if (isKnown || !readRoomAccess(event, node, now())) return;
      told.push({ event, participant });
      void inTurn(async (from) => {
        if (takeTold(from)) await save(from);
      }).catch(failed);
    },
    close() {
      ended.abort();
      stopLooking();
      early.close();
      oldRelays?.close();
      asked.close();
    },
  };
}

/** The node is away, or its relay. */
const isForNow = (error: unknown): boolean =>
  error instanceof NoRelayReachedError || (error instanceof NodeRequestError && error.reason === 'unavailable');

const isGrantedByOther = (error: unknown): boolean =>
  error instanceof NodeRequestError && error.code === 'device-already-granted';
