import { wipe } from '../../crypto/bytes.ts';
import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import { every, nowSeconds, pause } from '../../flow/clock.ts';
import { createListeners } from '../../flow/listeners.ts';
import type { Lock } from '../../flow/lock.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import {
  decodeInvitationRetirementNotice,
  deriveInvitationId,
  KINDS,
  parseEpochInvitationLink,
} from '../../session/kit.ts';
import { authoriseDevice } from '../keys/authorise-device.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import { keepInvitation } from '../link/pending.ts';
import { type LinkNeeds, openInvitation } from '../link/read-invitation.ts';
import { type JoinRefusalReason, joinRefusalReason } from '../link/refusal.ts';
import type { BoardPerson } from '../ports.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { DeviceRows } from '../store/rows.ts';
import { type ApprovalDescriptor, decodeApprovalReply } from '../wire/approval-messages.ts';
import { openChannel } from './channel.ts';
import {
  approvalKey,
  listPendingApprovals,
  type PendingApproval,
  readPendingApproval,
  writePendingApproval,
} from './pending.ts';
import { isSameDescriptor } from './read-descriptor.ts';
import { signRequest, signTakingBack } from './sign-request.ts';

export type AskNeeds = LinkNeeds & {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly lock: Lock;
  /** Goes onto the board for which the invitation is kept here. */
  join(attempt: Attempt, boardId: string): Promise<{ readonly status: 'joined' | 'waiting' }>;
};

/** Asks keepers to let this person in, for as long as they use boards here, whatever is on screen. */
export type Asking = {
  /** Sends a request to join. It can be sent again after one that was declined or taken back. */
  ask(link: string, descriptor: ApprovalDescriptor): Promise<void>;
  takeBack(id: string): Promise<void>;
  /** Forgets a request that has been decided. */
  forget(id: string): Promise<void>;
  /** Without those that have led onto their board. */
  list(): Promise<readonly PendingApproval[]>;
  onChange(listener: () => void): () => void;
};

const AGAIN_MS = 20_000;
/** Relays take a question for a minute, and one that has just connected has not seen the last one. */
const FRESH_MS = 10_000;
const LOOK_AGAIN_MS = 60_000;
const TAKEN_BACK_MS = 60_000;
const MOST_REPLAYED = 4;
const FORGOTTEN_SECONDS = 30 * 24 * 60 * 60;

/** Reasons which say that the key in the answer has been replaced. The keeper's device answers again without asking the keeper. */
const KEY_IS_OVER: ReadonlySet<JoinRefusalReason> = new Set([
  'contested',
  'link-not-current',
  'removed-since',
  'retired',
  'unsupported',
]);

export function startAsking(needs: AskNeeds): Asking {
  const { person, database, clock, lock, openRelays, join } = needs;
  const changed = createListeners('board approvals');
  /** What ends the wait for each approval, by its id. */
  const waits = new Map<string, () => void>();
  const followed = new Set<string>();

  const read = (id: string) => database.read(['device'], ({ device }) => readPendingApproval(device, id));
  const warn = (error: unknown) => {
    if (person.current()) console.warn('boards: a request to join:', error);
  };

  /** Changes a request, as long as nothing else has become of it. */
  async function settle(
    id: string,
    from: PendingApproval['status'],
    status: PendingApproval['status'],
    also: (device: DeviceRows) => Promise<void> = async () => {},
  ): Promise<boolean> {
    const isSettled = await database.write(['device'], async ({ device }) => {
      const found = await readPendingApproval(device, id);
      if (found?.status !== from) return false;
      await also(device);
      await writePendingApproval(device, { ...found, status, changedAt: nowSeconds(clock) });
      return true;
    });
    if (isSettled) changed.tell();
    waits.get(id)?.();
    return isSettled;
  }

  async function follow(id: string): Promise<void> {
    if (followed.has(id)) return;
    followed.add(id);
    try {
      // two windows would ask twice
      await lock(`plosket-approval:${id}`, () => runAttempt(person, (attempt) => pursue(attempt, id)));
    } catch (error) {
      // the person or their signer has to do something first
      return warn(error);
    } finally {
      followed.delete(id);
    }
    // the person may have asked again at that very moment
    if (person.current() && (await read(id))?.status === 'waiting') await follow(id);
  }

  async function pursue(attempt: Attempt, id: string): Promise<void> {
    for (;;) {
      const approval = await attempt.step(() => read(id));
      if (approval?.status === 'waiting') await waitForAnswer(attempt, approval);
      else if (approval?.status !== 'approved' || (await enter(attempt, approval))) return;
      else await attempt.step(pause(clock, AGAIN_MS));
    }
  }

  async function waitForAnswer(attempt: Attempt, approval: PendingApproval): Promise<void> {
    const { id, link, device } = approval;
    await authoriseDevice(attempt, needs);
    const { secretKey: deviceSecretKey } = await attempt.step(() => loadLocalIdentity(database, 'device'));
    const { invitation, relays: addresses } = parseEpochInvitationLink(link);
    const { inviter } = invitation;
    const ending = { kinds: [KINDS.INVITATION_RETIREMENT], authors: [inviter], '#d': [deriveInvitationId(invitation)] };
    const answers = { kinds: [KINDS.INVITATION_GRANT], authors: [inviter], '#p': [device] };
    const hear = (event: NostrEvent) => void takeAnswer(approval, event, deviceSecretKey).catch(warn);
    let said: { readonly event: NostrEvent; readonly at: number } | null = null;
    let lookedAt = Number.NEGATIVE_INFINITY;

    async function say(): Promise<void> {
      if (!channel.isHeard()) return;
      const now = clock.steadyMs();
      if (now - lookedAt > LOOK_AGAIN_MS) {
        lookedAt = now;
        channel.relays.stored([ending], hear, attempt.signal).catch(warn);
      }
      if (said && now - said.at < FRESH_MS) return channel.send(said.event);
      for (const event of await signRequest(id, { database, clock, deviceSecretKey })) {
        channel.send(event);
        said = { event, at: now };
      }
    }
    // several relays may open at once
    let turn = Promise.resolve();
    const sayNext = () => {
      turn = turn.then(say).catch(warn);
    };
    const filters = [answers, ending];
    const channel = openChannel({ addresses, openRelays, filters, hear, opened: sayNext });
    const stop = every(clock, AGAIN_MS, sayNext);
    try {
      await attempt.step(new Promise<void>((resolve) => void waits.set(id, resolve)));
    } finally {
      waits.delete(id);
      stop();
      channel.close();
      await turn;
      wipe(deviceSecretKey);
    }
  }

  async function takeAnswer(
    { id, link, descriptor }: PendingApproval,
    event: NostrEvent,
    deviceSecretKey: Uint8Array,
  ): Promise<void> {
    const { invitation } = parseEpochInvitationLink(link);
    const retired = decodeInvitationRetirementNotice(event, invitation);
    if (retired) return void (await settle(id, 'waiting', 'ended'));
    const requestIds = (await read(id))?.requestIds ?? [];
    const now = nowSeconds(clock);
    const reply = decodeApprovalReply(event, { invitation, deviceSecretKey, requestIds, now });
    if (!reply) return;
    if (reply.status === 'declined') return void (await settle(id, 'waiting', 'declined'));
    const welcome = readEvent(reply.welcome);
    const opened = welcome && openInvitation(reply.link, welcome, now);
    if (!opened || !isSameDescriptor(opened, descriptor)) throw new Error('The answer is for another board');
    await settle(id, 'waiting', 'approved', (rows) => keepInvitation(rows, person.pubkey, opened, now));
  }

  /** Says whether there is nothing left to do. */
  async function enter(attempt: Attempt, { id, boardId }: PendingApproval): Promise<boolean> {
    try {
      const { status } = await attempt.step(join(attempt, boardId));
      if (status !== 'joined') return false;
      await database.write(['device'], ({ device }) => device.delete(id));
      changed.tell();
      return true;
    } catch (error) {
      const reason = joinRefusalReason(error);
      if (!reason) throw error;
      if (reason === 'closed') return settle(id, 'approved', 'ended');
      if (KEY_IS_OVER.has(reason)) await settle(id, 'approved', 'waiting');
      return false;
    }
  }

  /** The keeper hears of it only while their board is open, so it is said for a while, and again at the next start. */
  async function tellTakenBack(attempt: Attempt, { id, link, device }: PendingApproval): Promise<void> {
    const { secretKey: deviceSecretKey } = await attempt.step(() => loadLocalIdentity(database, 'device'));
    const say = async () => {
      const event = await signTakingBack(id, { database, clock, deviceSecretKey });
      if (event) channel.send(event);
    };
    let turn = Promise.resolve();
    const sayNext = () => {
      turn = turn.then(say).catch(warn);
    };
    const filters = [{ kinds: [KINDS.INVITATION_GRANT], '#p': [device] }];
    const { relays: addresses } = parseEpochInvitationLink(link);
    const channel = openChannel({ addresses, openRelays, filters, hear() {}, opened: sayNext });
    const stop = every(clock, AGAIN_MS, sayNext);
    try {
      await attempt.step(pause(clock, TAKEN_BACK_MS));
    } finally {
      stop();
      channel.close();
      await turn;
      wipe(deviceSecretKey);
    }
  }

  async function resume(): Promise<void> {
    const approvals = await listPendingApprovals(database, person.pubkey);
    const since = nowSeconds(clock) - FORGOTTEN_SECONDS;
    const isOver = ({ status }: PendingApproval) => !['waiting', 'approved'].includes(status);
    const forgotten = approvals.filter((each) => isOver(each) && each.changedAt < since);
    await database.write(['device'], async ({ device }) => {
      for (const { id } of forgotten) await device.delete(id);
    });
    for (const approval of approvals) if (!isOver(approval)) void follow(approval.id).catch(warn);
    const takenBack = approvals.filter((each) => each.status === 'cancelled' && !forgotten.includes(each));
    for (const approval of takenBack.slice(-MOST_REPLAYED)) {
      void runAttempt(person, (attempt) => tellTakenBack(attempt, approval)).catch(warn);
    }
  }

  void resume().catch(warn);

  return {
    async ask(link, descriptor) {
      const id = await runAttempt(person, async (attempt) => {
        await authoriseDevice(attempt, needs);
        const { secretKey, pubkey: device } = await attempt.step(() => loadLocalIdentity(database, 'device'));
        wipe(secretKey);
        const key = approvalKey(person.pubkey, device, link);
        await attempt.step(() =>
          database.write(['device'], async (rows) => {
            const known = await readPendingApproval(rows.device, key);
            if (known?.status === 'waiting' || known?.status === 'approved') return;
            const takesBack = known?.requestIds.at(-1);
            await writePendingApproval(rows.device, {
              id: key,
              boardId: descriptor.boardId,
              person: person.pubkey,
              device,
              link,
              descriptor,
              status: 'waiting',
              changedAt: nowSeconds(clock),
              requestIds: [],
              signedAt: known?.signedAt ?? 0,
              ...(takesBack && { takesBack }),
            });
          }),
        );
        return key;
      });
      if (!id) return;
      changed.tell();
      void follow(id).catch(warn);
    },
    async takeBack(id) {
      if (!(await settle(id, 'waiting', 'cancelled'))) return;
      const approval = await read(id);
      if (approval) void runAttempt(person, (attempt) => tellTakenBack(attempt, approval)).catch(warn);
    },
    async forget(id) {
      await database.write(['device'], async ({ device }) => {
        const status = (await readPendingApproval(device, id))?.status;
        if (status !== 'waiting' && status !== 'approved') await device.delete(id);
      });
      changed.tell();
    },
    list: () => listPendingApprovals(database, person.pubkey),
    onChange: changed.add,
  };
}
