import type { Attempt } from '../../../../lib/flow/attempt.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { untilAborted } from '../../../../lib/flow/until-aborted.ts';
import type { AdmissionOptions } from '../../../../lib/room/invitations/admission-asker.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import type { WhoAsks } from '../../account/who-goes-in.ts';
import type { JoinStep } from '../../open/join-request.ts';
import type { RoomContext } from '../../open/room-context.ts';
import { admissionRequestTransport } from './admission-request-transport.ts';
import type { GuardedTransport } from './guarded-transport.ts';
import { AdmissionCancelledError, LEADS } from './join-request-model.ts';

export type AskToJoinNeeds = {
  readonly clock: Clock;
  /** Takes its time while the signer of the person's account is on its way. */
  whoAsks(): Promise<WhoAsks>;
  name(): string | null;
  rename(name: string): void;
  openPool(relays: readonly string[]): GuardedTransport;
};

export type PersonalLink = {
  readonly invitation: RoomInvitation;
  readonly relays: readonly string[];
  /** At its door the person asks. */
  readonly room: Pick<RoomContext, 'show'>;
  /** Whoever made the link says that they own a room that this device knows otherwise. Anybody who was ever there can say so. */
  readonly newOwner?: boolean;
};

/** `request` is how one asks with such a link. Rejects with `AdmissionCancelledError` when the person gives up. */
export type AskToJoin = <Admission>(
  attempt: Attempt,
  link: PersonalLink,
  request: (options: AdmissionOptions & { readonly participant: string }) => Promise<Admission>,
) => Promise<Admission>;

/** After that nobody answers a request any more. */
const LONGEST_WAIT_MS = 90_000;

const NOT_CONNECTED = 'Reconnect the selected account before asking to join this room.';

/** For links that open nothing by themselves: somebody in the room has to let the person in. */
export function createAskToJoin(needs: AskToJoinNeeds): AskToJoin {
  const { clock } = needs;

  return async (attempt, { invitation, relays, room, newOwner }, request) => {
    const givenUp = new AbortController();
    const signal = AbortSignal.any([attempt.signal, givenUp.signal]);
    const step = <T>(work: Promise<T>) => attempt.step(untilAborted(work, signal));
    const asksOwner = invitation.ownerApprovedRoom !== undefined;
    const lead = LEADS[newOwner ? 'newOwner' : asksOwner ? 'owner' : 'member'];
    const asked = Promise.withResolvers<string>();
    const ask = (name: string) => {
      show('preparing');
      asked.resolve(name);
    };
    const show = (next: JoinStep) => {
      if (signal.aborted) return;
      const cancel = () => givenUp.abort(new AdmissionCancelledError(next !== 'preview'));
      room.show({ at: 'asking', request: { step: next, lead, name: needs.name(), ask, cancel } });
    };
    let close = () => {};
    try {
      show('preview');
      const name = await step(asked.promise);
      needs.rename(name);
      const { participant, identity } = await step(needs.whoAsks());
      // the owner would approve somebody who cannot go in
      if (asksOwner && !identity) throw new Error(NOT_CONNECTED);
      if (identity) show('signing');
      const latest = clock.nowMs() + LONGEST_WAIT_MS;
      const transport = admissionRequestTransport(needs.openPool(relays), {
        current: () => !signal.aborted && clock.nowMs() < latest,
        show,
      });
      close = transport.close;
      const who = { name, participant, identity: identity ?? undefined };
      const patience = { clock, signal, timeoutMs: LONGEST_WAIT_MS };
      return await step(request({ transport, invitation, ...who, ...patience }));
    } finally {
      close();
    }
  };
}
