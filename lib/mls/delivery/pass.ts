import type { OutboxRecord, WatchEntry } from '../engine/types.ts';
import type { BoxResult, DriverState, SlotStatus } from '../rooms/types.ts';
import { createGroupSteps, type GroupNeeds, type RoundCounts, RoundEnded, type RoundResult } from './group-steps.ts';

/**
 * One pass of a round. It reads the mailboxes, then the commit that was first in the slot, again for each epoch that this opens, and only
 * then sends what waits. So no record goes to a removed member, and no member misses what was written to an old mailbox. Last, it looks
 * whether members have stayed in old epochs (`../engine/left-epochs.ts`).
 *
 * A full mailbox keeps it neither from the slot nor from sending: any member, and one who was removed, can fill it before each round. What a
 * former member writes keeps it from no other mailbox either. Only texts of members that the next change would lose hold that change up.
 *
 * Ann adds Cem: her commit goes out, comes back as the first in its slot, and opens an epoch. Cem's Welcome leaves in the same round.
 */

type PassNeeds = GroupNeeds & {
  /** Whole seconds. */
  readonly now: () => number;
  /** The most pages of each mailbox in one pass. */
  readonly maxPages: number;
  /** The most texts of members that are read, the most other records of each mailbox, and the most records that are sent. */
  readonly maxRecords: number;
};

/** Epochs, and attempts of a slot. */
const MOST_TURNS = 64;
/** In so many of the epochs that the device has left, one round looks for members who have stayed. */
const MOST_LOOKS = 4;
/** Clocks differ by as much. */
const PACKAGE_GRACE_SECONDS = 120;

/** The round has done what it can, and says so. */
class Enough extends Error {
  override readonly name = 'Enough';
}

const unlessEnough = (error: unknown): void => {
  if (!(error instanceof Enough)) throw error;
};

export async function runPass(needs: PassNeeds): Promise<RoundResult> {
  const { client, isLive, now, maxPages, maxRecords } = needs;
  const group = createGroupSteps(needs);
  const counts: RoundCounts = { delivered: 0, processed: 0, held: 0, leafHeld: 0, stalled: false, limited: false };
  /** How many texts of members were read. They are read in the order in which they came, through all mailboxes. */
  let texts = 0;
  /** The mailboxes in which something was found, each with the number of other records: unreadable ones, and texts of former members. */
  const found = new Map<string, number>();
  /** The mailboxes in which texts still wait. */
  const unread = new Set<string>();
  /** What was to be sent, whether or not it has gone. */
  const tried = new Set<string>();

  function stall(): never {
    counts.stalled = true;
    throw new Enough();
  }

  async function askOnLine<T>(request: () => Promise<BoxResult<T>>): Promise<BoxResult<T>> {
    const answer = await group.ask(request);
    return answer.state === 'unavailable' || answer.state === 'not-signed' ? stall() : answer;
  }

  async function readMailbox({ mailbox, kind }: WatchEntry): Promise<void> {
    const cursors: (string | null)[] = [null];
    for (const after of cursors) {
      const answer = await askOnLine(() => client.fetch([mailbox], after, isLive));
      if (answer.state !== 'ok') return;
      const { records, next } = answer.value;
      for (const { receipt, envelope } of records) {
        const others = found.get(mailbox) ?? 0;
        if (texts === maxRecords) unread.add(mailbox);
        if (texts === maxRecords || others === maxRecords) return;
        const { ack, isMembersText } = await group.process({ mailbox, envelope });
        counts.processed++;
        found.set(mailbox, isMembersText ? others : others + 1);
        if (isMembersText) texts++;
        if (ack === 'Keep') continue;
        const acked = await group.ask(() => client.ack([{ mailbox, receipt }], isLive));
        if (acked.state !== 'ok') stall();
      }
      if (next === null) unread.delete(mailbox);
      const isDrained = next === null && kind === 'RetainedLeaf' && !found.has(mailbox);
      if (isDrained) await group.drive({ type: 'drained', mailbox });
      // a cursor that comes again would lead in a circle
      if (next === null || cursors.includes(next)) return;
      if (cursors.length < maxPages) cursors.push(next);
      else unread.add(mailbox);
    }
  }

  /** Reads all mailboxes, also those that are added on the way: a guest who finds their Welcome has another mailbox from then on. */
  async function readMailboxes(): Promise<void> {
    const done = new Set<string>();
    const isNext = ({ kind, mailbox, homeBox }: WatchEntry) =>
      kind !== 'CommitSlot' && kind !== 'LeftSlot' && homeBox === client.box && !done.has(mailbox);
    for (let entry = await nextOf(isNext); entry; entry = await nextOf(isNext)) {
      done.add(entry.mailbox);
      await readMailbox(entry);
    }
  }

  const nextOf = async (isNext: (entry: WatchEntry) => boolean) => (await group.read()).watch.find(isNext);

  /** Whether the next change would end the reading of a mailbox in which texts still wait. The next round goes on there. */
  const mustReadOn = ({ watch }: DriverState): boolean =>
    watch.some(
      (entry) => entry.kind === 'RetainedLeaf' && unread.has(entry.mailbox) && now() < (entry.holdsUntil ?? 0),
    );

  /** Whether it has led on, to a new epoch or another attempt. Without an answer to that, nothing may be sent. */
  async function readSlot(): Promise<boolean> {
    const state = await group.read();
    const slot = state.watch.find((entry) => entry.kind === 'CommitSlot');
    if (!slot) return false;
    const { mailbox, attempt } = slot;
    const answer = await askOnLine(() => client.slotStatus(mailbox, attempt, isLive));
    if (answer.state !== 'ok') return stall();
    const { value } = answer;
    if (value.state === 'empty') return false;
    if (value.state === 'filled' && mustReadOn(state)) throw new Enough();
    return (await takeFirst(slot, value)) || stall();
  }

  /** Takes in what came first for an attempt of a slot. Gives whether that has led on. */
  async function takeFirst(
    { mailbox, attempt }: { readonly mailbox: string; readonly attempt: number },
    first: Exclude<SlotStatus, { readonly state: 'empty' }>,
  ): Promise<boolean> {
    const { signedReceipt: receipt } = first;
    if (first.state !== 'filled') {
      return group.offer({ type: 'slot', attempt, status: first.state === 'void' ? 'Void' : 'Expired', receipt });
    }
    const { hasChanged } = await group.process({ mailbox, envelope: first.envelope, receipt });
    counts.processed++;
    return hasChanged;
  }

  /** Looks for members who have stayed in an epoch that this device has left. With each round it begins at another one. */
  async function lookBack(): Promise<void> {
    const slots = (await group.read()).watch.filter(({ kind }) => kind === 'LeftSlot');
    const from = now() % Math.max(1, slots.length);
    let turns = MOST_TURNS;
    for (const { mailbox } of [...slots.slice(from), ...slots.slice(0, from)].slice(0, MOST_LOOKS)) {
      while (turns > 0 && (await hasMore(mailbox))) turns--;
    }
  }

  /** Whether something lay at the next attempt of that slot. It need not be a change: there may be one behind it. */
  async function hasMore(slot: string): Promise<boolean> {
    const { watch } = await group.read();
    const next = watch.find((entry) => entry.kind === 'LeftSlot' && entry.mailbox === slot);
    if (next?.kind !== 'LeftSlot') return false;
    const answer = await askOnLine(() => client.slotStatus(slot, next.attempt, isLive));
    return answer.state === 'ok' && answer.value.state !== 'empty' && takeFirst(next, answer.value);
  }

  /** Whether a commit has gone out. What comes after it waits until that is decided. */
  async function send(): Promise<boolean> {
    const heldLeaves = new Set<string>();
    const { outbox } = await group.read();
    const records = outbox.filter(({ recordId }) => !tried.has(recordId)).slice(0, maxRecords - tried.size);
    for (const { recordId, destination: to } of records) {
      tried.add(recordId);
      if (to.type === 'Leaf' && heldLeaves.has(to.leafId)) {
        counts.leafHeld++;
        continue;
      }
      const state = await group.read();
      const record = state.outbox.find((each) => each.recordId === recordId);
      if (!record) continue;
      if (await sendRecord(record, state)) {
        await group.drive({ type: 'delivered', records: [recordId] });
        counts.delivered++;
        if (to.type === 'CommitSlot') return true;
      } else if (to.type === 'Leaf') heldLeaves.add(to.leafId);
    }
    return false;
  }

  /** Whether the home server has it. */
  async function sendRecord(record: OutboxRecord, state: DriverState): Promise<boolean> {
    const { mailbox, envelope, destination: to } = record;
    if (to.type === 'CommitSlot') return sendCommit(record, to.attempt, state);
    const route = to.type === 'Welcome' ? state.packages.find(({ packageId }) => packageId === to.packageId) : null;
    const isRoute = to.type === 'Leaf' || route?.welcomeMailbox === mailbox;
    const mayGo = () => isLive() && (!route || now() < route.expiresAt);
    if (!isRoute || (route ?? to).homeBox !== client.box || !mayGo()) {
      counts.held++;
      return false;
    }
    const answer = await askOnLine(() => client.deposit(mailbox, envelope, mayGo));
    if (answer.state !== 'ok') return refused(answer);
    // the home server knows no package of that name, so no guest would look there
    const isLost = to.type === 'Welcome' && answer.value.welcomeAcknowledged === null;
    if (isLost) counts.held++;
    return !isLost;
  }

  async function sendCommit({ mailbox, envelope }: OutboxRecord, attempt: number, state: DriverState) {
    if (state.phase.type !== 'Active') return false;
    const answer = await askOnLine(() => client.depositSlot(mailbox, attempt, envelope, isLive));
    if (answer.state !== 'ok') return refused(answer);
    const { signedReceipt: receipt } = answer.value;
    return receipt !== null && group.offer({ type: 'deposit', receipt });
  }

  function refused(answer: BoxResult<unknown>): false {
    if (answer.state === 'refused' && answer.code === 'rate-limited') counts.limited = true;
    return false;
  }

  async function carry(): Promise<void> {
    let known: bigint | null | undefined;
    for (let turn = 0; turn < MOST_TURNS; turn++) {
      const { epoch } = await group.read();
      // a member can make each round pass many attempts, and those bring no other mailbox
      if (epoch !== known) await readMailboxes();
      known = epoch;
      if (!(await readSlot()) && !(await send())) return;
    }
    // one member could fill the slot for ever, and the others would get no word out: not even after a change of their own
    if (await send()) await send();
  }

  try {
    await group.look();
    const answer = await group.ask(() => client.capabilities(isLive));
    if (answer.state !== 'ok') return { state: 'offline', answer };
    const { installation } = answer.value;
    group.isAt(installation);
    await group.drive({ type: 'installation' });
    await group.read();
    await group.drive({ type: 'tick' });
    const { packages } = await group.read();
    if (packages.some(({ expiresAt }) => expiresAt < now() - PACKAGE_GRACE_SECONDS)) {
      await group.drive({ type: 'prune-packages' });
    }
    await carry().catch(unlessEnough);
    if (!counts.stalled) await lookBack().catch(unlessEnough);
    await group.drive({ type: 'tick' });
    const { generation, phase } = await group.read();
    return { state: 'done', generation, installation, phase: phase.type, ...counts };
  } catch (error) {
    if (error instanceof RoundEnded) return error.result;
    throw error;
  } finally {
    group.forget();
  }
}
