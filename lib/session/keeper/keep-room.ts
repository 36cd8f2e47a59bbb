import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { hostRoomEpoch } from '../../room/epochs/epoch-host.ts';
import type { AskingDevice } from '../../room/epochs/introduction.ts';
import { hostRoomInvitation } from '../../room/invitations/invitation-host.ts';
import type { CredentialDirectory } from '../credential-directory.ts';
import type { EpochStanding } from '../epoch-state.ts';
import type { EpochSync } from '../epoch-sync.ts';
import type { KnownEpochs } from '../kept-epochs.ts';
import type { PresentDevices } from '../present-devices.ts';
import { expiryOf, type SessionContext } from '../session-context.ts';
import type { SessionRoom } from '../session-options.ts';
import { type AuthorityRekey, createAuthorityRekey } from './authority-rekey.ts';
import { type Desk, ONLY_DESK } from './desk.ts';

export type KeepRoomNeeds = {
  readonly room: Pick<
    SessionRoom,
    'secret' | 'policy' | 'endsAt' | 'isOnNode' | 'keysByHand' | 'invitation' | 'commitRekey'
  >;
  readonly authoritySk: Uint8Array;
  /** The room's first key. */
  readonly roomKey: Uint8Array;
  /** As whom this device follows the room. */
  readonly participant: string;
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly known: KnownEpochs;
  readonly sync: Pick<EpochSync, 'standing' | 'take'>;
  readonly devices: Pick<PresentDevices, 'present'>;
  readonly directory: CredentialDirectory;
  /** This device's own, if it has one. */
  credential(): NostrEvent | null;
  /** Without it, this window is the only one. */
  readonly desk?: Desk | undefined;
  /** The shortest and the longest wait before somebody gets the key. */
  readonly replyDelayMs?: readonly [number, number] | undefined;
  /** Hears of those whom nobody has let in. Without it, they are left without an answer, and so is whoever was removed. */
  readonly ask?: ((asking: AskingDevice) => void) | undefined;
};

/** What the device of a room's authority does for the others, whether or not anybody has opened the room there. */
export type RoomKeeper = Pick<AuthorityRekey, 'rekey' | 'close'> & {
  /** To be told where the device stands with the room's keys. */
  serve(standing: EpochStanding): void;
  /** To be told after each move of the room. */
  moved(): void;
};

type Host = { close(): void };

/**
 * Hands the room's key to those who missed a change of it, lets in whoever has the invitation, and repeats removals that were
 * lost. Only one window at a time does so; a change of the key can be ordered from each.
 */
export function keepRoom(context: Omit<SessionContext, 'host'>, needs: KeepRoomNeeds): RoomKeeper {
  const { clock, random, roomId } = context;
  const { room, authoritySk, roomKey, participant, transport, known, sync, devices, directory, credential, ask } =
    needs;
  const { secret, policy, isOnNode, keysByHand, invitation } = room;
  const expiresAt = expiryOf(room, clock);
  const { desk = ONLY_DESK } = needs;
  const { state, membership } = known;
  let standing: EpochStanding = 'unknown';
  let leaveDesk: (() => void) | null = null;
  let isAtDesk = false;
  let epochHost: Host | null = null;
  let invitationHost: Host | null = null;

  const rekeys = createAuthorityRekey(context, {
    authoritySk,
    expiresAt,
    keysByHand,
    known,
    directory,
    sync,
    credential,
    devices,
    publish: (event, toKeep) => room.commitRekey?.(event, toKeep()) ?? transport.publish(event),
  });
  /** For everybody, and not only for this person. */
  const isClosed = () => standing === 'out' && !membership.removed.has(participant);
  /** Not while somebody who was removed has the same key. */
  const handsOutKeys = () => isAtDesk && !keysByHand && (standing === 'current' || isClosed());

  const hostEpoch = (): Host =>
    hostRoomEpoch({
      transport,
      clock,
      random,
      roomId,
      roomKey,
      policy,
      expiresAt,
      authoritySk,
      closed: isClosed,
      removed: () => membership.removed,
      known: membership.isMember,
      membersOnly: !ask,
      credentialFor: directory.credentialFor,
      onUnknown: ask,
      // the node knows who keeps the room, and newcomers wait for the answer
      replyDelayMs: isOnNode ? [0, 0] : needs.replyDelayMs,
      current: () => state.current,
      members: membership.members,
      past: () => state.pastSecrets(nowSeconds(clock)),
    });

  const hostInvitation = (): Host | null =>
    invitation
      ? hostRoomInvitation({
          transport,
          clock,
          invitation,
          policy,
          responderSk: authoritySk,
          roomSecret: secret,
          epoch: () => state.current.epoch,
          admit: async ({ verifiedParticipant: guest }) => !guest || !membership.removed.has(guest),
          onGrantPublished({ verifiedParticipant: guest }) {
            // whoever was removed still has the link, and may come with it under another name
            if (guest && membership.removed.size === 0) membership.letIn(guest);
          },
        })
      : null;

  function work(): void {
    if (handsOutKeys()) epochHost ??= hostEpoch();
    else {
      epochHost?.close();
      epochHost = null;
    }
    // it stays while relays are out of reach: they pass on no request twice
    if (isAtDesk && standing !== 'out') invitationHost ??= hostInvitation();
    else {
      invitationHost?.close();
      invitationHost = null;
    }
    if (isAtDesk) rekeys.repeatLost();
    else rekeys.rest();
  }

  function sit(): () => void {
    isAtDesk = true;
    work();
    return () => {
      isAtDesk = false;
      work();
    };
  }

  function leave(): void {
    leaveDesk?.();
    leaveDesk = null;
  }

  return {
    rekey: rekeys.rekey,
    serve(next) {
      standing = next;
      const canHelp = next === 'current' || next === 'exposed' || isClosed();
      if (canHelp) leaveDesk ??= desk.take(sit);
      else if (next !== 'unknown') leave();
      work();
    },
    moved: () => isAtDesk && rekeys.repeatLost(),
    close() {
      leave();
      rekeys.close();
    },
  };
}
