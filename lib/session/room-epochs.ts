import { NO_ARCHIVE } from '../chat/archive-port.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { PastScope } from '../room/epochs/past-epochs.ts';
import { EpochRefusedError, EpochUnreachableError } from '../room/errors.ts';
import type { EpochKey } from '../room/room-keys.ts';
import { createAuthorityRekey, type RekeyOrder } from './authority-rekey.ts';
import type { CredentialDirectory } from './credential-directory.ts';
import { createEpochExchange, NO_EXCHANGE } from './epoch-exchange.ts';
import { createEpochSync, type EpochStanding } from './epoch-sync.ts';
import { epochToKeep, resumeEpochs } from './kept-epochs.ts';
import type { Membership } from './membership.ts';
import type { Participant } from './people-view.ts';
import { createRekeyLedger } from './rekey-ledger.ts';
import { type SessionContext, tell } from './session-context.ts';
import type { RoomSessionOptions } from './session-options.ts';

export type RoomEpochsNeeds = {
  readonly participant: string;
  /** The room's first key. */
  readonly roomKey: Uint8Array;
  readonly membership: Membership;
  readonly directory: CredentialDirectory;
  readonly sealSks: () => readonly Uint8Array[];
  /** Only asked for once the device has been let in. */
  credential(): NostrEvent;
  here(): readonly Participant[];
  /** There is another key, or somebody was removed. */
  onMoved(): void;
  onStanding(standing: EpochStanding): void;
};

/** The room's keys, from one to the next. */
export type RoomEpochs = {
  /** As they stand now. */
  keys(): EpochKey;
  past(): readonly PastScope[];
  /** When the room left an epoch, in whole seconds; null when it has not, or when this device does not hold that one. */
  leftAt(epoch: number): number | null;
  readonly standing: EpochStanding;
  /** Waits until the authority has said that this device belongs here, and follows the room from there. */
  confirm(): Promise<void>;
  /** Follows the room from where this device was last. */
  start(): void;
  rekey(order: RekeyOrder): Promise<void>;
  close(): void;
};

export function createRoomEpochs(
  context: SessionContext,
  options: RoomSessionOptions,
  needs: RoomEpochsNeeds,
): RoomEpochs {
  const { clock, roomId } = context;
  const { transport, authority, authoritySk, deviceSk, expectedEpoch = 0, archive = NO_ARCHIVE } = options;
  const { membership } = needs;
  if (authoritySk && publicKeyOf(authoritySk) !== authority) throw new Error('only the room authority can rekey it');
  const state = resumeEpochs(options.secret, options.epoch, membership);
  const giveKey = () => transport.rekey?.(state.current.key.slice());
  giveKey();

  const common = { ...options, ...needs, transport, archive, state, membership };
  const ledger = createRekeyLedger((conflict) => tell(() => options.onEpochConflict?.(conflict)));
  const following = authority === undefined ? null : follow(authority);

  function follow(authority: string) {
    const exchange = options.keysByHand
      ? NO_EXCHANGE
      : createEpochExchange(context, {
          ...common,
          ...{ authority, ledger },
          onUnknownAsking: (asking) => tell(() => options.onUnknownAsking?.(asking)),
        });
    const sync = createEpochSync(context, {
      ...common,
      ...{ ledger, deviceSk, source: { roomId, authority }, expected: expectedEpoch, ask: exchange.ask },
      onMoved() {
        giveKey();
        needs.onMoved();
        tell(() => options.onEpoch?.(epochToKeep(state, membership, nowSeconds(clock))));
        keeper?.moved();
      },
      onStanding(standing) {
        exchange.serve(standing);
        needs.onStanding(standing);
      },
      onWaiting: (waiting, why) => tell(() => options.onEpochWaiting?.(waiting, why)),
      onGap: (gap) => tell(() => options.onEpochGap?.(gap)),
      onOut: (exit) => tell(() => (exit.reason === 'closed' ? options.onClosed : options.onRemoved)?.(exit)),
    });
    const keeper =
      authoritySk &&
      createAuthorityRekey(context, { ...common, authoritySk, sync, publish: (event) => transport.publish(event) });
    return { exchange, sync, keeper };
  }

  return {
    keys: () => state.current,
    past: state.past,
    leftAt: (epoch) => state.at(epoch)[0]?.leftAt ?? null,
    get standing() {
      return following ? following.sync.standing : 'current';
    },
    async confirm() {
      if (!following) throw new Error('fresh epoch admission needs a pinned authority');
      const { exchange, sync } = following;
      void sync.listen();
      try {
        const grant = await exchange.askFresh(context.signal, expectedEpoch);
        if (grant.removed.includes(needs.participant)) throw new EpochRefusedError('removed');
        sync.follow(grant);
      } catch (error) {
        const isRefusal = error instanceof EpochRefusedError && error.refused !== 'unknown';
        throw isRefusal ? error : new EpochUnreachableError(error);
      }
    },
    start() {
      if (following) void following.sync.listen().then(() => following.sync.follow());
      else needs.onStanding('current');
    },
    async rekey(order) {
      if (!following?.keeper) throw new Error('only the room authority can rekey it');
      await following.keeper.rekey(order);
    },
    close() {
      following?.sync.close();
      following?.exchange.close();
      state.wipe();
    },
  };
}
