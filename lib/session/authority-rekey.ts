import { nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { encodeRekeyEvent, generateEpochSecret, type RekeyRecipient } from '../room/epochs/rekey-writer.ts';
import type { CredentialDirectory } from './credential-directory.ts';
import type { EpochState } from './epoch-state.ts';
import type { EpochSync } from './epoch-sync.ts';
import type { Membership } from './membership.ts';
import type { Participant } from './people-view.ts';
import type { SessionContext } from './session-context.ts';

/** What the room's next key is for. */
export type RekeyOrder = {
  /** People who shall read nothing that comes after. */
  readonly removed?: readonly string[] | undefined;
  /** The admin who asked for it. */
  readonly by?: string | undefined;
  /** Ends the room for everybody. */
  readonly closed?: boolean | undefined;
  /** With `closed`: everybody deletes it as well. */
  readonly destruct?: boolean | undefined;
  /** Made by the calendar: it removes nobody, and reaches devices that are away. */
  readonly scheduled?: boolean | undefined;
};

export type AuthorityRekeyNeeds = {
  readonly authoritySk: Uint8Array;
  readonly endsAt?: number | undefined;
  readonly state: EpochState;
  readonly membership: Membership;
  readonly directory: CredentialDirectory;
  readonly sync: Pick<EpochSync, 'standing' | 'take'>;
  readonly credential: () => NostrEvent;
  readonly here: () => readonly Participant[];
  publish(event: NostrEvent): Promise<unknown>;
};

export type AuthorityRekey = {
  /** Resolves when the room has moved, and rejects when nobody may have heard of it. It may then be tried again. */
  rekey(order: RekeyOrder): Promise<void>;
  /** To be told after each move of the room. */
  moved(): void;
};

type Made = { readonly event: NostrEvent; readonly epoch: number; readonly order: RekeyOrder };

const TRY_AGAIN_MS = 5000;

const unavailable = () => new Error('room authority is unavailable or changing epoch');

/** Moves the room to its next key, as only its authority can. */
export function createAuthorityRekey(context: SessionContext, needs: AuthorityRekeyNeeds): AuthorityRekey {
  const { roomId, device, clock } = context;
  const { authoritySk, endsAt, state, membership, directory, sync } = needs;
  let last: Made | null = null;
  let isRunning = false;

  const isFollowed = ({ event, epoch }: Made) => state.at(epoch).some(({ rekey }) => rekey?.id === event.id);

  function make(order: RekeyOrder): Made {
    const { current } = state;
    const removed = new Set((order.removed ?? []).map((participant) => participant.toLowerCase()));
    const epoch = current.epoch + 1;
    const event = encodeRekeyEvent({
      ...order,
      ...{ roomId, authoritySk, current, removed: [...removed] },
      next: { epoch, secret: generateEpochSecret() },
      recipients: recipients(removed, order.scheduled === true),
      members: membership.list(),
      commit: true,
      now: nowSeconds(clock),
      expiresAt: endsAt,
    });
    return { event, epoch, order };
  }

  /** This device first: when no relay confirms the rekey and one has it all the same, its own copy brings it along. */
  function recipients(removed: ReadonlySet<string>, isScheduled: boolean): readonly RekeyRecipient[] {
    const stays = ({ participant }: { readonly participant: string }) =>
      !removed.has(participant) && !membership.removed.has(participant);
    const present = needs
      .here()
      .filter(stays)
      .flatMap(({ devices }) => devices);
    const away = isScheduled ? directory.recent().filter(stays) : [];
    const others = new Set([...present, ...away.map((known) => known.device)]);
    others.delete(device);
    return [
      { device, credential: needs.credential() },
      ...Array.from(others, (each) => ({ device: each, credential: directory.credentialFor(each) ?? undefined })),
    ];
  }

  async function send(made: Made): Promise<void> {
    last = made;
    try {
      await needs.publish(made.event);
    } catch (error) {
      // the relay may have given it back without a confirmation
      if (!isFollowed(made)) throw error;
    }
    sync.take(made.event);
  }

  /** A session that has left no longer has the room's key, and whoever is behind has an old one. */
  function mustHoldKey(): void {
    if (!context.live() || sync.standing !== 'current') throw unavailable();
  }

  async function rekey(order: RekeyOrder): Promise<void> {
    if (isRunning) throw unavailable();
    mustHoldKey();
    isRunning = true;
    try {
      // some may have the one whose sending failed: another for the same epoch would part them from the rest
      if (last && last.epoch === state.current.epoch + 1) {
        await send(last);
        if (isDone(order)) return;
        mustHoldKey();
      }
      await send(make(order));
    } finally {
      isRunning = false;
    }
  }

  const isDone = ({ removed = [], closed }: RekeyOrder) =>
    sync.standing === 'out' || (!closed && removed.every((each) => membership.removed.has(each.toLowerCase())));

  /** Another device of the authority was first, and gave the key to people whom this one has removed. */
  function moved(): void {
    const { current } = state;
    if (!last?.order.removed?.length || last.epoch !== current.epoch || current.rekey?.id === last.event.id) return;
    const { order } = last;
    const again = () => {
      if (!context.live() || last?.order !== order) return;
      rekey(order).catch((error) => {
        console.warn('room authority: a removal has to be repeated:', error);
        clock.later(again, TRY_AGAIN_MS);
      });
    };
    // after whatever moved the room has run to its end
    clock.later(again, 0);
  }

  return { rekey, moved };
}
