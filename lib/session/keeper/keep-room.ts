import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { hostRoomEpoch } from '../../room/epochs/epoch-host.ts';
import type { AskingDevice } from '../../room/epochs/introduction.ts';
import { isSecretEnough } from '../../room/epochs/refusal.ts';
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
import { createRekeyRepeats } from './repeat-rekeys.ts';

export type KeepRoomNeeds = {
  readonly room: Pick<
    SessionRoom,
    'secret' | 'policy' | 'endsAt' | 'isOnNode' | 'keysByHand' | 'invitation' | 'commitRekey'
  >;
  readonly authoritySk: Uint8Array;
  /** The room's first key. */
  readonly roomKey: Uint8Array;
  /** The participant as whom this device follows the room. */
  readonly participant: string;
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly known: KnownEpochs;
  readonly sync: Pick<EpochSync, 'standing' | 'take'>;
  readonly devices: Pick<PresentDevices, 'present'>;
  readonly directory: CredentialDirectory;
  /** This device's own credential, if it has one. */
  credential(): NostrEvent | null;
  /** Without it, this window is the only one. */
  readonly desk?: Desk | undefined;
  /** The shortest and the longest wait before a member gets the key. */
  readonly replyDelayMs?: readonly [number, number] | undefined;
  /** Called with people who have not been admitted. Without it, they get no answer, and neither do removed people. */
  readonly ask?: ((asking: AskingDevice) => void) | undefined;
};

/** The tasks of the authority's device for the other members, whether or not the room is open there. */
export type RoomKeeper = Pick<AuthorityRekey, 'rekey' | 'close'> & {
  /** Call this when it has changed whether the device has the room's present key. */
  serve(standing: EpochStanding): void;
  /** Call this after each change of the room's key. */
  moved(): void;
};

type Host = { close(): void };

/**
 * Gives the room's key to members who missed a rekey, admits people with the invitation, and repeats lost removals. Only one
 * window at a time does so, but each can rekey the room.
 */
export function keepRoom(context: Omit<SessionContext, 'host'>, needs: KeepRoomNeeds): RoomKeeper {
  const { clock, random, roomId } = context;
  const { room, authoritySk, roomKey, participant, transport, known, sync, devices, directory, credential, ask } =
    needs;
  const { secret, policy, isOnNode, keysByHand, invitation } = room;
  const expiresAt = expiryOf(room, clock);
  const { desk = ONLY_DESK } = needs;
  const { state, membership, ledger } = known;
  let standing: EpochStanding = 'unknown';
  let leaveDesk: (() => void) | null = null;
  let isAtDesk = false;
  let epochHost: Host | null = null;
  let invitationHost: Host | null = null;
  let stopRepeats: (() => void) | null = null;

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
  const repeats = createRekeyRepeats(context, {
    ledger,
    authoritySk,
    endsAt: room.endsAt,
    async publish(event) {
      await transport.publish(event);
      sync.take(event);
    },
  });
  /** The room has ended for everybody, and not only for this person. */
  const isClosed = () => standing === 'out' && !membership.removed.has(participant);
  /** Not while a removed member has the same key. */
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
      removed: known.rivals.removed,
      known: membership.isMember,
      membersOnly: !ask,
      credentialFor: directory.credentialFor,
      onUnknown: ask,
      // the node knows the keeper anyway, and new members wait for the answer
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
            if (guest && isSecretEnough(membership.removed)) membership.letIn(guest);
          },
        })
      : null;

  function work(): void {
    if (handsOutKeys()) epochHost ??= hostEpoch();
    else {
      epochHost?.close();
      epochHost = null;
    }
    // it stays open while relays are out of reach, because they pass on no request twice
    if (isAtDesk && standing !== 'out') invitationHost ??= hostInvitation();
    else {
      invitationHost?.close();
      invitationHost = null;
    }
    if (isAtDesk) rekeys.repeatLost();
    else rekeys.rest();
    if (isOnNode && isAtDesk && standing === 'current') stopRepeats ??= repeats.begin();
    else {
      stopRepeats?.();
      stopRepeats = null;
    }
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
