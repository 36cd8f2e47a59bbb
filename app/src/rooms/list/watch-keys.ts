import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { untilAborted } from '../../../../lib/flow/until-aborted.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import type { EpochState } from '../../../../lib/session/epoch-state.ts';
import { createEpochSync, type EpochStanding } from '../../../../lib/session/epoch-sync.ts';
import { epochToKeep, resumeEpochs } from '../../../../lib/session/kept-epochs.ts';
import type { Membership } from '../../../../lib/session/membership.ts';
import { createRekeyLedger } from '../../../../lib/session/rekey-ledger.ts';
import { type SessionContext, tell } from '../../../../lib/session/session-context.ts';
import type { RoomWatchNeeds } from './room-watch.ts';

export type WatchedKeysNeeds = RoomWatchNeeds & {
  readonly context: Pick<SessionContext, 'roomId' | 'clock' | 'signal'>;
  readonly subscribe: Transport['subscribe'];
  readonly membership: Membership;
  /** There is another key, or somebody was removed. */
  onMoved(): void;
  onStanding(): void;
};

/** The keys of a room that somebody only looks at: followed as far as this device can by itself, without asking anybody. */
export type WatchedKeys = {
  readonly state: EpochState;
  /** `unknown` until relays have shown whether the room has moved. */
  readonly standing: EpochStanding;
  follow(): void;
  close(): void;
};

export function watchKeys(needs: WatchedKeysNeeds): WatchedKeys {
  const { context, authority, device, participant, membership, archive, subscribe } = needs;
  const state = resumeEpochs(needs.secret, needs.epoch, membership);
  const sync =
    authority !== undefined && device
      ? createEpochSync(context, {
          ...{ participant, ...device, state, membership, archive, expected: 0 },
          transport: { subscribe },
          source: { roomId: context.roomId, authority },
          ledger: createRekeyLedger(() => {}),
          ask: (signal) => untilAborted(new Promise<never>(() => {}), signal),
          onMoved() {
            needs.onMoved();
            tell(() => needs.onEpoch(epochToKeep(state, membership, nowSeconds(context.clock))));
          },
          onStanding(standing) {
            if (standing === 'behind') tell(needs.onUnreachable);
            needs.onStanding();
          },
          onWaiting() {},
          onGap() {},
          onOut: (exit) => tell(() => (exit.reason === 'closed' ? needs.onClosed : needs.onRemoved)(exit)),
        })
      : null;

  return {
    state,
    get standing() {
      return sync?.standing ?? 'current';
    },
    follow: () => void sync?.listen().then(() => sync.follow()),
    close() {
      sync?.close();
      state.wipe();
    },
  };
}
