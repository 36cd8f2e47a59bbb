import { wipe } from '../../crypto/bytes.ts';
import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { deriveInvitationId, type EpochInvitation, KINDS } from '../../session/kit.ts';
import { currentInviteLink } from '../keeper/invitation.ts';
import { createKeeperTurns, type KeeperTurn, type KeeperTurnNeeds } from '../keeper/keeper-turn.ts';
import { checkpointOf, signWelcome } from '../keeper/link-event.ts';
import {
  carryOutMembershipChange,
  type MembershipWish,
  placesOfAskers,
  readMembershipChange,
  stageMembershipChange,
} from '../keeper/membership-change.ts';
import type { BoardRelays } from '../ports.ts';
import type { BoardFeed } from '../receive/feed-types.ts';
import type { RelayPace } from '../relays/budget.ts';
import { relaysOf } from '../send/relay-health.ts';
import { ensureCurrentCertificate, ensureSenderInstallation } from '../session/installation.ts';
import type { CallDuties, Duty } from '../upkeep/duties.ts';
import {
  type ApprovalAnswer,
  type ApprovalRequest,
  decodeApprovalRequest,
  encodeApprovalReply,
} from '../wire/approval-messages.ts';
import { type Channel, openChannel } from './channel.ts';
import {
  type Asker,
  approveRequest,
  declineRequest,
  hearRequest,
  type JoinRequest,
  readAdmitted,
  readRequests,
  requestInvitation,
} from './requests.ts';

/** Lets people onto a board that admits by approval. */
export type Approvals = {
  /** The requests that the keeper has not decided, the earliest first. */
  waiting(): Promise<readonly JoinRequest[]>;
  /** Lets a person in or refuses them. Both calls throw the reason when that is no longer possible. */
  approve(asker: Asker): Promise<void>;
  decline(asker: Asker): Promise<void>;
  /** Changes the board's mode: everyone with the new link may join. */
  useJoinLink(): Promise<void>;
};

export type HostNeeds = KeeperTurnNeeds & {
  readonly feed: BoardFeed;
  readonly pace: RelayPace;
  openRelays(addresses: readonly string[]): BoardRelays;
  readonly call: CallDuties;
};

const NAME = 'join requests';
const LOOK_AGAIN_MS = 20_000;
const MOST_AT_ONCE = 16;

export function hostApprovals(needs: HostNeeds): { readonly approvals: Approvals; readonly duty: Duty } {
  const { session, person, clock, epochs, feed, openRelays, call } = needs;
  const turn = createKeeperTurns(needs);
  let listening: { readonly key: string; readonly channel: Channel } | null = null;
  let busy = 0;

  function listen(invitation: EpochInvitation | null, addresses: readonly string[]): void {
    const id = invitation && deriveInvitationId(invitation);
    const key = String([id, ...addresses]);
    if (listening?.key === key) return;
    listening?.channel.close();
    listening = null;
    if (!invitation || !id || !session.current()) return;
    const filters = [{ kinds: [KINDS.INVITATION_REQUEST], '#d': [id], '#p': [invitation.inviter] }];
    const hear = (event: NostrEvent) => void receive(event, invitation);
    listening = { key, channel: openChannel({ addresses, openRelays, filters, hear }) };
  }

  async function receive(event: NostrEvent, invitation: EpochInvitation): Promise<void> {
    // an asker who is not heard now asks again
    const asked = busy < MOST_AT_ONCE ? decodeApprovalRequest(event, invitation, nowSeconds(clock)) : null;
    if (!asked) return;
    busy += 1;
    try {
      const verdict = await turn((step) => hearRequest(step, asked));
      if (verdict) await answer(asked, verdict);
    } catch (error) {
      if (session.current()) console.warn('boards: a request to join waits:', error);
    } finally {
      busy -= 1;
    }
  }

  /** Signed anew each time: relays take nothing of this kind that is older than a minute. */
  async function answer(asked: ApprovalRequest, verdict: ApprovalAnswer['status']): Promise<void> {
    const reply = await turn(async (step) => {
      const given = verdict === 'approved' ? await grant(step) : { status: verdict };
      return given && signReply(step, asked, given);
    });
    if (reply) listening?.channel.send(reply);
  }

  /** Null while there may have been a removal or a change of key of which this device has not heard. */
  async function grant(step: KeeperTurn): Promise<ApprovalAnswer | null> {
    const { rows, counters, activity, keeper, current, now } = step;
    const { epoch, roomId } = activity;
    if (counters.keeperRekeyHold || (await epochs.hold(step)) || !(await isWhole(step))) return null;
    const row = await rows.get('epochs', epoch);
    const stash = (await rows.get('boards'))?.stash;
    if (!row || stash?.epoch !== epoch) throw new Error('The current epoch secret is unavailable for this grant');
    const welcome = signWelcome({
      body: current.body,
      authoritySecretKey: keeper.authoritySecretKey,
      roomId,
      current: { epoch, secret: stash.secret },
      checkpoint: checkpointOf(row),
      at: now,
    });
    wipe(stash.secret);
    return { status: 'approved', welcome, recordId: current.event.id, link: currentInviteLink(current.body) };
  }

  async function isWhole(step: KeeperTurn): Promise<boolean> {
    const counting = (await relaysOf(step)).filter((each) => each.counting);
    return counting.length > 0 && counting.every(({ relay }) => feed.isCaughtUp(relay) && epochs.isCaughtUp(relay));
  }

  async function catchUp(attempt: Attempt): Promise<void> {
    const sender = { person: person.pubkey, now: nowSeconds(clock), epochs };
    await attempt.step(() => ensureCurrentCertificate(session, sender));
    await attempt.step(() => epochs.catchUp(attempt.signal));
    await attempt.step(() => feed.catchUp({ signal: attempt.signal }));
  }

  /** Has the board's record list whom the keeper has let in, and tells them. */
  async function letIn(attempt: Attempt): Promise<void> {
    await attempt.step(() => ensureSenderInstallation(session, person.pubkey));
    const { invitation, admitted, isChanging } = await attempt.step(() =>
      turn(async (step) => {
        const found = requestInvitation(step);
        listen(found, found ? await placesOfAskers(step) : []);
        const change = await readMembershipChange(step);
        const isChanging = change !== null && change.installedAt === undefined;
        return { invitation: found, admitted: await readAdmitted(step), isChanging };
      }),
    );
    if (admitted.length > 0 && !isChanging) {
      await catchUp(attempt);
      await attempt.step(() =>
        turn(async (step) => {
          const admit = await readAdmitted(step);
          if (admit.length > 0 && (await isWhole(step))) await stageMembershipChange(step, epochs, { admit });
        }),
      );
    }
    await carryOutMembershipChange(
      attempt,
      {
        session,
        person,
        clock,
        pace: needs.pace,
        openRelays,
        installed: () => tellAdmitted(attempt, invitation, admitted),
      },
      turn,
    );
  }

  async function tellAdmitted(
    attempt: Attempt,
    invitation: EpochInvitation | null,
    admitted: readonly string[],
  ): Promise<void> {
    if (!invitation || admitted.length === 0) return;
    const requests = await attempt.step(() => turn(readRequests));
    for (const { person: asker, decision, event } of requests) {
      const asked = admitted.includes(asker) && decision === 'approved';
      const request = asked && decodeApprovalRequest(event, invitation, nowSeconds(clock));
      if (request) await attempt.step(() => answer(request, 'approved'));
    }
  }

  session.onClose(() => listening?.channel.close());

  return {
    duty: {
      name: NAME,
      needs: ['online'],
      lane: 'keeper',
      async run() {
        await runAttempt(person, letIn);
        return { again: LOOK_AGAIN_MS };
      },
    },
    approvals: {
      waiting: async () =>
        (await turn(readRequests))
          .filter(({ decision }) => decision === 'waiting')
          .toSorted((a, b) => a.changedAt - b.changedAt),
      async approve(asker) {
        await turn((step) => approveRequest(step, asker));
        call(NAME);
      },
      async decline(asker) {
        const declined = await turn((step) => declineRequest(step, asker));
        const invitation = await turn(async (step) => requestInvitation(step));
        const asked = invitation && decodeApprovalRequest(declined.event, invitation, nowSeconds(clock));
        if (asked) await answer(asked, 'declined');
      },
      async useJoinLink() {
        await runAttempt(person, async (attempt) => {
          await attempt.step(() => ensureSenderInstallation(session, person.pubkey));
          await catchUp(attempt);
          const wish: MembershipWish = 'link-mode';
          await attempt.step(() => turn((step) => stageMembershipChange(step, epochs, wish)));
        });
        call(NAME);
      },
    },
  };
}

function signReply(
  { keeper: { authoritySecretKey }, current, now }: KeeperTurn,
  request: ApprovalRequest,
  answer: ApprovalAnswer,
): NostrEvent | null {
  const invitation = requestInvitation({ current });
  return invitation && encodeApprovalReply({ invitation, authoritySecretKey, request, answer, at: now });
}
