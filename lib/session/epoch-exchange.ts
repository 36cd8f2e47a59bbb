import { type Clock, pause } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import { type EpochAskerOptions, requestRoomEpoch } from '../room/epochs/epoch-asker.ts';
import type { EpochGrant } from '../room/epochs/epoch-request-wire.ts';
import { requestFreshEpoch } from '../room/epochs/fresh-epoch.ts';
import type { AskingDevice } from '../room/epochs/introduction.ts';
import { askForNewerEpochs, requestMemberEpochs } from '../room/epochs/member-epoch-asker.ts';
import { hostMemberEpochs } from '../room/epochs/member-epoch-host.ts';
import type { CredentialDirectory } from './credential-directory.ts';
import type { EpochStanding, HeldEpoch } from './epoch-state.ts';
import type { KnownEpochs } from './kept-epochs.ts';
import type { DeviceKeys } from './seal-secrets.ts';
import { expiryOf, type SessionContext } from './session-context.ts';
import type { SessionPerson, SessionRoom } from './session-options.ts';

export type EpochExchangeNeeds = {
  /** Without the admission gate, because a device has to ask before it may speak. */
  readonly transport: Transport;
  readonly room: Pick<SessionRoom, 'policy' | 'endsAt' | 'isOnNode' | 'authoritySk' | 'confirmWithinMs'>;
  readonly authority: string;
  /** The room's first key. */
  readonly roomKey: Uint8Array;
  readonly participant: string;
  readonly device: DeviceKeys;
  readonly credential: () => NostrEvent;
  readonly proof: SessionPerson['proof'];
  /** What this person is called here. */
  name(): string | undefined;
  readonly known: KnownEpochs;
  readonly directory: CredentialDirectory;
  /** A person asks who has not been admitted yet. */
  onUnknownAsking(asking: AskingDevice): void;
};

/** Gets epochs from other devices, and hands them on. */
export type EpochExchange = {
  /** Asks the authority and all members, until one of their answers is enough. */
  ask(signal: AbortSignal, onUnknown: () => void, isEnough: (grant: EpochGrant) => boolean): Promise<EpochGrant>;
  /**
   * Asks whether another device has a newer epoch, though relays show none: all members, or on a node the keeper's own devices. `take`
   * gets each answer.
   */
  askForNewer(signal: AbortSignal, take: (grant: EpochGrant) => void): Promise<void>;
  /** Asks the authority alone, for an epoch that is not older than `expected`. */
  askFresh(signal: AbortSignal, expected: number): Promise<EpochGrant>;
  /** Answers others as a member, as far as a device with this standing can. */
  serve(standing: EpochStanding): void;
  close(): void;
};

const ANSWER_MS = 20_000;
/** One relay may show the latest rekey before another one shows those that lead to it. */
const LATE_REKEY_MS = 10_000;

const refuse = () => Promise.reject(new Error('epoch catch-up is unavailable for this session'));

/** For rooms in which keys are handed out by hand. */
export const createNoExchange = (clock: Clock): EpochExchange => ({
  ask: () => pause(clock, LATE_REKEY_MS).then(refuse),
  async askForNewer() {},
  askFresh: refuse,
  serve() {},
  close() {},
});

export function createEpochExchange(context: SessionContext, needs: EpochExchangeNeeds): EpochExchange {
  const { clock, random, roomId } = context;
  const { transport, authority, roomKey, directory } = needs;
  const { policy, isOnNode = false, authoritySk, confirmWithinMs = ANSWER_MS } = needs.room;
  const expiresAt = expiryOf(needs.room, clock);
  const { deviceSk, sealSks } = needs.device;
  const { state, ledger, membership, rivals } = needs.known;
  let memberHost: { close(): void } | null = null;
  let standing: EpochStanding = 'unknown';

  const asker = (): EpochAskerOptions => ({
    transport,
    clock,
    roomId,
    authority,
    roomKey,
    deviceSk,
    credential: needs.credential(),
    proof: needs.proof,
    name: needs.name(),
    sealSks,
    expiresAt,
  });
  /** The room has ended for everybody, and not only for this person. */
  const isClosed = () => standing === 'out' && !membership.removed.has(needs.participant);
  /** Also true while removed members have the key, because the asking device may be the one that can change it. */
  const holdsKey = () => standing === 'current' || standing === 'exposed';
  const newestSeen = () => ledger.ahead(state.current).at(-1)?.epoch ?? 0;

  /** Members hand on whole steps, so the question starts before the first epoch that this device lacks. */
  function lastSafe(): HeldEpoch {
    const first = ledger.firstMissing(state.current) ?? rivals.lostRemoval()?.epoch;
    return (first && state.at(first - 1)[0]) || state.current;
  }

  const membersAsker = () => ({
    ...asker(),
    current: lastSafe,
    removed: () => membership.removed,
    newest: () => ledger.newest,
    seen() {
      const have = lastSafe().epoch;
      return ledger.lasting().flatMap(({ epoch, event }) => (epoch > have ? [event] : []));
    },
  });

  return {
    async ask(signal, onUnknown, isEnough) {
      const members = isOnNode ? undefined : requestMemberEpochs(membersAsker());
      return requestRoomEpoch({ ...asker(), members, onUnknown, isEnough, signal, timeoutMs: ANSWER_MS });
    },
    async askForNewer(signal, take) {
      if (!isOnNode) return askForNewerEpochs({ ...membersAsker(), signal }, take);
      // the keeper confirms the epoch to members as they enter
      if (!authoritySk) return;
      const floor = () => state.current.epoch + 1;
      const noneIsNewer = () => {};
      await requestFreshEpoch({ ...asker(), floor, timeoutMs: ANSWER_MS, signal }).then(take, noneIsNewer);
    },
    askFresh: (signal, expected) =>
      requestFreshEpoch({
        ...asker(),
        floor: () => Math.max(state.current.epoch, expected, newestSeen()),
        timeoutMs: Math.min(ANSWER_MS, confirmWithinMs),
        signal,
      }),
    serve(next) {
      standing = next;
      if (!holdsKey() || isOnNode) return;
      memberHost ??= hostMemberEpochs({
        transport,
        clock,
        random,
        roomId,
        roomKey,
        policy,
        expiresAt,
        closed: isClosed,
        removed: () => membership.removed,
        known: membership.isMember,
        credentialFor: directory.credentialFor,
        onUnknown: needs.onUnknownAsking,
        authority,
        deviceSk,
        current: () => (holdsKey() && state.current.epoch > 0 ? state.current : null),
        secretAt: (epoch) => state.at(epoch)[0]?.secret,
        rekeyAt: (epoch) => state.at(epoch)[0]?.rekey,
        exposed: () => standing === 'exposed',
      });
    },
    close: () => memberHost?.close(),
  };
}
