import { parseLogoRecord } from '../../../../lib/chat/logo-image.ts';
import { wipe } from '../../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { type Attempt, type Owner, runAttempt } from '../../../../lib/flow/attempt.ts';
import { nowSeconds, pause, type Seconds } from '../../../../lib/flow/clock.ts';
import type { NodeRoomDescriptor } from '../../../../lib/home-node/descriptor.ts';
import { requireNodeRelay } from '../../../../lib/home-node/room-relay.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { EpochUnreachableError } from '../../../../lib/room/errors.ts';
import type { Desk } from '../../../../lib/session/keeper/desk.ts';
import { createRoomSession } from '../../../../lib/session/room-session.ts';
import type { SessionPerson } from '../../../../lib/session/session-options.ts';
import { type GoesIn, type IdentityNeeds, whoGoesIn } from '../../account/who-goes-in.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import type { JoinedHome, RoomAccess, RoomContext } from '../../open/room-context.ts';
import type { RoomBlocks } from '../../people/blocks.ts';
import {
  forgetOwnCredentials,
  forgetPairedCredential,
  keepOwnCredential,
  otherDeviceKeys,
  ownCredential,
  ownSealKeys,
  roomDeviceKey,
} from '../../records/device-records.ts';
import type { InRoom } from '../../records/name-in-room.ts';
import { markRoomJoined } from '../../records/saved-rooms.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { keeperKey } from '../link/keeper-key.ts';
import { awaitedSigner } from './awaited-signer.ts';
import { deviceKeyOf } from './change-device-key.ts';
import type { createKeyFollower } from './follow-keys.ts';
import { joinFailure } from './join-failure.ts';

export type JoinNeeds = IdentityNeeds & {
  /** Settles when the sign-in of the last time is back, or cannot be had without the person. */
  readonly signerRestored: Promise<void>;
  openPool(access: RoomAccess): PoolView;
  readonly archives: Pick<RoomArchives, 'of'>;
  /** The name that people in the room will see. */
  ownName(room: InRoom): Pick<SessionPerson, 'name' | 'nameAt'>;
  readonly blocked: RoomBlocks;
  /** Resolves when the code is there that furnishes a room. */
  loadParts(): Promise<unknown>;
  readonly followKeys: ReturnType<typeof createKeyFollower>;
  /** Where one window of several answers for a room that the person keeps. */
  desk(roomId: string): Desk;
  /** For rooms that live on a home node. */
  enterNodeRoom(attempt: Attempt, room: RoomContext, node: NodeRoomDescriptor, participant: string): JoinedHome;
};

/** `byNameAlone`: not as the person's Nostr account, though there is one. */
export type JoinHow = { readonly byNameAlone: boolean };

const NOT_CONNECTED = 'Your Nostr account is not connected. Continue to reconnect it, or join with just a name.';

const JOINING = 'Joining the room…';
const AWAITING_KEEPER = 'Waiting for whoever keeps this room: Quendle has to run there to let this device in.';
const ASK_AGAIN_MS = 5000;
const NOT_APPROVED = 'This persona needs host approval to open the room with its new key.';

/** Goes into a room whose link has been read. Every outcome is a phase of the room. */
export function createJoinFlow(needs: JoinNeeds) {
  const { store, clock } = needs;

  return async (room: RoomContext, { byNameAlone }: JoinHow): Promise<void> => {
    const { access } = room;
    if (!access || room.phase.at === 'joining' || room.phase.at === 'joined') return;
    room.show({ at: 'joining', note: JOINING });
    const stopped = new AbortController();
    const wanted: Owner = {
      current: () => room.current() && !stopped.signal.aborted,
      signal: AbortSignal.any([room.signal, stopped.signal]),
    };
    const stopSigner = () => {
      stopped.abort();
      room.show({ at: 'door', problem: null });
    };
    /** The pass is renewed long after the person has come in, too. */
    const awaitSigner = (isWaiting: boolean) => {
      if (!wanted.current() || room.phase.at !== 'joining') return;
      room.show({ at: 'joining', note: JOINING, ...(isWaiting && { stopSigner }) });
    };
    /** In a room on a node, only its keeper can say that this device still belongs there. */
    async function untilAnswered(work: (attempt: Attempt) => Promise<void>): Promise<void> {
      for (;;) {
        try {
          return await runAttempt(wanted, work);
        } catch (error) {
          if (!access?.node || !(error instanceof EpochUnreachableError)) throw error;
        }
        room.show({ at: 'joining', note: AWAITING_KEEPER });
        await pause(clock, ASK_AGAIN_MS);
      }
    }
    try {
      await untilAnswered(async (attempt) => {
        const identify = () => whoGoesIn(needs, access, byNameAlone);
        const goesIn = identify() ?? (await attempt.step(needs.signerRestored).then(identify));
        await attempt.step(Promise.all([needs.blocked.opened, needs.loadParts()]));
        const who = goesIn?.identity ? { identity: awaitedSigner(goesIn.identity, clock, awaitSigner) } : goesIn;
        if (who) await enter(attempt, room, access, who);
        else room.show({ at: 'door', problem: needs.account.remembered && NOT_CONNECTED });
      });
    } catch (error) {
      console.error('join failed:', error);
      const { text, passRanOut } = joinFailure(error);
      if (passRanOut) forgetOwnCredentials(store, access.roomId);
      room.show({ at: 'door', problem: text });
    }
  };

  async function enter(attempt: Attempt, room: RoomContext, access: RoomAccess, who: GoesIn): Promise<void> {
    const { roomId, secret, authority, policy, endsAt, approved } = access;
    const participant = (who.identity ?? who.credential).pubkey;
    if (approved && approved.participant !== participant) throw new Error(NOT_APPROVED);
    const quiet = policy?.quiet ? await attempt.step(import('../../quiet/quiet-pool.ts')) : null;
    const now = nowSeconds(clock);
    // first: there the node knows the device by its key
    const home = access.node ? needs.enterNodeRoom(attempt, room, access.node, participant) : null;
    // a node has vouched for the key that this device has
    const deviceSk = access.node ? roomDeviceKey(store, roomId, now) : deviceKeyOf(store, roomId, participant, now);
    attempt.opened(() => wipe(deviceSk));
    const otherSks = otherDeviceKeys(store, roomId);
    attempt.opened(() => otherSks.forEach(wipe));
    const pool = needs.openPool(access);
    if (access.node) requireNodeRelay(pool, access.node, publicKeyOf(deviceSk));
    const transport =
      quiet && policy
        ? quiet.openQuietPool(pool, {
            policy,
            participant,
            isPaired: who.identity === undefined,
            store,
            clock,
            roomId,
            device: publicKeyOf(deviceSk),
            isOwnDevice: (device) => session.isOwnDevice(device),
          })
        : pool;
    attempt.opened(() => transport.close());
    const authoritySk = keeperKey(store, participant, access);
    attempt.opened(() => wipe(authoritySk));
    const isOnNode = access.node !== undefined && !access.node.existing;
    const { epoch, people, keysByHand, on } = needs.followKeys(room, roomId);
    const { name, nameAt } = needs.ownName({ roomId, participant });
    const session = createRoomSession({
      room: {
        secret,
        authority: authority ?? undefined,
        epoch,
        people,
        keysByHand,
        authoritySk: authoritySk ?? undefined,
        desk: home?.desk ?? needs.desk(roomId),
        isOnNode,
        requireFreshEpoch: isOnNode && !authoritySk,
        policy: policy ?? undefined,
        endsAt: endsAt ?? undefined,
        expectedEpoch: access.reached,
      },
      device: {
        deviceSk,
        otherSks,
        transport,
        clock,
        random: Math.random,
        archive: needs.archives.of(roomId, store),
        readImage: parseLogoRecord,
      },
      person: {
        ...(who.credential ? who : { ...who, ...renewal(roomId, now) }),
        name,
        nameAt,
        blocked: needs.blocked,
        known: needs.blocked.known,
      },
      on: { ...on, unknownAsking: room.unknownGuests.tell },
    });
    attempt.opened(() => session.leave());
    await attempt.step(session.join());

    if (who.identity) forgetPairedCredential(store, roomId);
    markRoomJoined(store, roomId, nowSeconds(clock), session.participant);
    room.onClose(() => wipe(deviceSk));
    room.onClose(() => otherSks.forEach(wipe));
    room.onClose(() => wipe(authoritySk));
    room.onClose(() => transport.close());
    room.onClose(() => session.leave());
    room.enter({ session, transport, home });
  }

  /** What a device needs that renews its own pass. */
  function renewal(roomId: string, now: Seconds) {
    return {
      resume: ownCredential(store, roomId, now) ?? undefined,
      sealKeys: ownSealKeys(store, roomId),
      retainCredential: async (credential: NostrEvent, sealSk: Uint8Array) =>
        keepOwnCredential(store, roomId, credential, sealSk),
    };
  }
}
