/*
 * Gives tests whole devices that run the real engine against a test box. A `Device` keeps the
 * bytes of its last snapshot; each read or step opens a session from them and frees it afterwards,
 * and a step then stores the new snapshot. `round` plays one device's traffic with the box as a
 * generator that can be abandoned before a request, `settle` runs rounds for several devices, and
 * `groupOf` builds a group that is ready to use. The devices of a group share one `World`, and
 * with it one clock and one box.
 */
import { createNodeKey } from '../../../testing/box.ts';
import { createMlsBox } from '../../../testing/mls-box.ts';
import { concatBytes, fromHex, fromUtf8, utf8, wipe } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { newSecretKey, publicKeyOf, signDigest } from '../../crypto/nostr-keys.ts';
import { localIdentity } from '../../room/credentials/local-identity.ts';
import { issuePersonCredential } from '../../room/credentials/person-credential.ts';
import * as builtEngine from './engine.ts';
import type {
  BindingTerms,
  Capability,
  GroupEngine,
  GroupEvent,
  MlsSession,
  NewSession,
  QmlsEngine,
  SignRequest,
  Step,
} from './types.ts';

/**
 * `now` is in seconds and can be changed: devices look it up at each call, so a test moves time
 * for all of them at once.
 */
export type World = { readonly box: ReturnType<typeof createMlsBox>; now: number };

/** The engine as the page gets it. */
export const engine: GroupEngine & QmlsEngine = builtEngine;

type Stored = { readonly id: string; readonly generation: bigint; readonly plaintext: Uint8Array };

const WEEK = 604_800;

/** What a guest knows of their inviter. */
type Inviter = Pick<Device, 'persona' | 'platform'>;

/** One person with one device, which keeps one session as custody does: each step opens what was stored last. */
export class Device {
  readonly platform: { readonly device: string; readonly rendezvousKey: string };
  readonly persona: string;
  /** The events of all steps that were stored. */
  events: GroupEvent[] = [];
  stored: Stored | null = null;
  readonly #deviceKey = newSecretKey();
  readonly #identity;
  readonly #world: World;

  constructor(world: World) {
    const personKey = newSecretKey();
    this.#world = world;
    this.#identity = localIdentity(personKey);
    this.persona = publicKeyOf(personKey);
    // The secret half of the rendezvous key is dropped here. `secretOf` derives the shared secret
    // from the two public keys instead.
    this.platform = { device: publicKeyOf(this.#deviceKey), rendezvousKey: publicKeyOf(newSecretKey()) };
  }

  /**
   * Signs the digest as the request gives it, without hashing `body` again.
   */
  sign({ digest }: SignRequest): string {
    return signDigest(fromHex(digest), this.#deviceKey);
  }

  /**
   * Issues a new credential at each call, with an expiry counted from the world's present time.
   */
  async terms(): Promise<BindingTerms> {
    const { now, box } = this.#world;
    const { device } = this.platform;
    const credential = await issuePersonCredential({ identity: this.#identity, devicePubkey: device, now });
    return { credential, device, homeBox: box.homeBox, expiresAt: now + WEEK };
  }

  keep({ snapshot, events }: Step): void {
    // Without a snapshot nothing is stored, and the step's events are dropped too, so `events`
    // matches what was stored.
    if (!snapshot) return;
    const { session: id, generation, plaintext } = snapshot;
    // The copy has to be made before the wipe below, or the stored snapshot would be lost with it.
    this.stored = { id, generation, plaintext: plaintext.slice() };
    this.events.push(...events);
    wipe(plaintext);
  }

  adopt({ session, step }: NewSession): void {
    // Events of an earlier group do not carry over into the new one.
    this.events = [];
    this.keep(step);
    session.free();
  }

  /** Whatever it is given is wiped at once, as custody does. */
  async #open(): Promise<MlsSession> {
    if (!this.stored) throw new Error('This device has no group.');
    const { id, generation, plaintext } = this.stored;
    // The engine gets a copy because the buffer is wiped after opening, while `stored` must serve
    // the next opening as well.
    const copy = plaintext.slice();
    const session = await engine.openAdminInvitationSession(id, copy, generation, 'TrustedLocalRestart');
    wipe(copy);
    return session;
  }

  /**
   * `look` has to finish its work synchronously: the session is freed as soon as it returns, so a
   * promise it gave back would run on a freed session.
   */
  async read<T>(look: (session: MlsSession) => T): Promise<T> {
    const session = await this.#open();
    const found = look(session);
    session.free();
    return found;
  }

  /**
   * When `take` fails, `stored` is untouched, and the next step starts again from the same
   * snapshot. Two steps of one device must not overlap: both would open the same snapshot, and the
   * later one to finish would overwrite the other's.
   */
  async step<S extends Step>(take: (session: MlsSession) => Promise<S>): Promise<S> {
    const session = await this.#open();
    const step = await take(session);
    session.free();
    this.keep(step);
    return step;
  }

  async create(): Promise<void> {
    const { now, box } = this.#world;
    const made = await engine.prepareCreateAdminInvitationProfile(now, await this.terms(), box.installation);
    const created = await made.complete(this.sign(made.signRequest));
    made.free();
    this.adopt(created);
  }

  /**
   * The step comes back after `keep`, so the plaintext of its snapshot is already wiped.
   */
  say(text: string): Promise<Step> {
    return this.step(async (session) => {
      const body = utf8(text);
      const step = await session.send(body);
      wipe(body);
      return step;
    });
  }

  /** What others have said, in the order in which it came. */
  get heard(): string[] {
    return this.events.flatMap((event) => (event.type === 'Message' ? [fromUtf8(event.body)] : []));
  }

  async update(): Promise<void> {
    const { now } = this.#world;
    const terms = await this.terms();
    await this.step((session) => {
      const request = session.prepareUpdate(now, terms);
      return session.completeUpdate(now, request, this.sign(request));
    });
  }

  async remove(other: Device): Promise<void> {
    // The leaf id comes from the other device's own session, so that device must already hold one.
    const leafId = await other.read(({ ownLeafId }) => ownLeafId);
    await this.step((session) => session.remove(this.#world.now, leafId));
  }

  async add(...guests: readonly Device[]): Promise<void> {
    const capabilities: Capability[] = [];
    // One guest at a time, since each invitation takes several steps of this same device and those
    // must not overlap.
    for (const guest of guests) capabilities.push(await this.invite(guest));
    await this.step((session) => session.add(this.#world.now, capabilities));
  }

  async setAdmins(change: (leafIds: readonly string[]) => readonly string[]): Promise<void> {
    await this.step((session) => {
      // The commitment and the leaf ids are read in the session that makes the change, so the new
      // list builds on the set it names.
      const { adminSetCommitment, adminLeafIds } = session.getCurrentAdminRolesV1();
      return session.setAdminRolesV1(this.#world.now, adminSetCommitment, change(adminLeafIds));
    });
  }

  /** Gives the signed invitation, as it goes to the guest by a private way. */
  async issue(guest: Device): Promise<{ readonly id: string; readonly invitation: Uint8Array }> {
    const { now, box } = this.#world;
    const who = {
      persona: guest.persona,
      device: guest.platform.device,
      rendezvous: guest.platform.rendezvousKey,
      leafHome: box.homeBox,
      expiresAt: now + WEEK,
    };
    // Set from inside the callback, because `step` hands back only the step itself.
    let id = '';
    await this.step((session) => {
      const request = session.prepareAdminInvitation(now, this.platform.rendezvousKey, who);
      id = request.context.invitationId;
      return session.completeAdminInvitation(now, request, this.sign(request));
    });
    // Read in a new session, which shows that the invitation was part of the stored snapshot.
    // Empty bytes stand for none.
    return { id, invitation: (await this.read((session) => session.issuedInvitation(id))) ?? new Uint8Array() };
  }

  /** Begins a session that waits for its Welcome, and gives the answer to the inviter. */
  async accept(invitation: Uint8Array, inviter: Inviter): Promise<Uint8Array> {
    const { now } = this.#world;
    const terms = await this.terms();
    const answer = await engine.prepareAdminInvitationCapability(
      this.platform,
      now,
      terms,
      invitation,
      inviter.persona,
    );
    // The inviter comes first here as in `invite`, since `secretOf` joins the keys in the order
    // given and both sides need the same result.
    const joining = await answer.complete(this.sign(answer.signRequest), secretOf(inviter, this));
    answer.free();
    this.adopt(joining);
    // The answer is taken from the stored session, after `adopt` has freed the first one.
    return this.read((session) => session.invitationResponse());
  }

  /** All of that, up to what an admin adds to the group. */
  async invite(guest: Device): Promise<Capability> {
    const { now, box } = this.#world;
    const { id, invitation } = await this.issue(guest);
    const response = await guest.accept(invitation, this);
    await this.step((session) => session.recordInvitationResponse(now, id, response));
    const introduction = engine.prepareAdminInvitationIntroduction(this.platform, now, invitation);
    const capability = await introduction.openCapability(secretOf(this, guest), response);
    const { packageId, welcomeMailbox } = capability.info.route;
    // The four hex names are joined and then decoded, so their order here is the order of the
    // bytes the box receives.
    const names = fromHex(box.homeBox + box.installation + packageId + welcomeMailbox);
    box.registerPackage(concatBytes(Uint8Array.of(1), names, new Uint8Array(8)));
    return capability;
  }
}

/** The same bytes but for one bit. */
export const altered = (bytes: Uint8Array, at: number): Uint8Array => bytes.with(at, (bytes.at(at) ?? 0) ^ 1);

/** What two rendezvous keys agree on. */
export const secretOf = (inviter: Inviter, guest: Inviter): Uint8Array =>
  sha256([inviter, guest].map(({ platform }) => platform.rendezvousKey).join());

/**
 * What a device does with its home server: it reads what came, then what was first in the commit slot, again for each epoch that this
 * opens, and only then sends what waits. In the end it looks for members who have stayed in old epochs. It stops before each request, which may get
 * lost there.
 */
export async function* round(device: Device, world: World): AsyncGenerator<void> {
  const { box } = world;
  const from = { homeBox: box.homeBox, installation: box.installation };

  // Reads page by page until the box gives no further cursor, and returns true only if no page
  // held a record.
  async function* readMailbox(mailbox: string): AsyncGenerator<void, boolean> {
    let next: string | null = null;
    let isEmpty = true;
    do {
      yield;
      const { value } = box.fetch([mailbox], next);
      next = value.next;
      for (const { envelope, receipt } of value.records) {
        isEmpty = false;
        const { ack } = await device.step((session) => session.process(world.now, { mailbox, envelope, ...from }));
        // Such a record is not acknowledged, so it stays in the mailbox for a later round.
        if (ack.type === 'Keep') continue;
        yield;
        // Acknowledged only after the step was stored. A round abandoned at the yield above leaves
        // the record in the box, to be fetched again.
        box.ack(mailbox, receipt);
      }
    } while (next);
    return isEmpty;
  }

  /** Whether the slot has led on. */
  async function* read(): AsyncGenerator<void, boolean> {
    // This list is a copy of the moment: mailboxes that a step adds are visited at the next
    // `read`.
    for (const { kind, mailbox } of await device.read(({ watchList }) => watchList)) {
      if (kind === 'CommitSlot' || kind === 'LeftSlot') continue;
      const isEmpty = yield* readMailbox(mailbox);
      // A mailbox that still gave records counts as drained only at a later read that finds
      // nothing.
      if (isEmpty && kind === 'RetainedLeaf') {
        await device.step((session) => session.mailboxDrained(world.now, mailbox));
      }
    }
    // Asked again, because the records just processed may have moved the session on to another
    // slot.
    const slot = (await device.read(({ watchList }) => watchList)).find(({ kind }) => kind === 'CommitSlot');
    if (slot?.kind !== 'CommitSlot') return false;
    const { mailbox, attempt } = slot;
    yield;
    const { value } = box.slotStatus(mailbox, attempt);
    if (value.state === 'empty') return false;
    const { envelope, signedReceipt: receipt } = value;
    await device.step((session) => session.process(world.now, { mailbox, envelope, receipt, ...from }));
    // Makes the loop at the end read everything again before anything is sent.
    return true;
  }

  async function* lookBack(): AsyncGenerator<void> {
    for (const entry of await device.read(({ watchList }) => watchList)) {
      if (entry.kind !== 'LeftSlot') continue;
      const { mailbox } = entry;
      // Follows the attempts upward to the first empty one: from attempt 4, with 4 and 5 taken, it
      // processes both and stops at 6.
      for (let { attempt } = entry; ; attempt++) {
        yield;
        const { value } = box.slotStatus(mailbox, attempt);
        if (value.state === 'empty') break;
        const { envelope, signedReceipt: receipt } = value;
        await device.step((session) => session.process(world.now, { mailbox, envelope, receipt, ...from }));
      }
    }
  }

  /** Whether a commit has gone out. */
  async function* send(): AsyncGenerator<void, boolean> {
    for (const { recordId, mailbox, envelope, destination } of await device.read(({ outbox }) => outbox)) {
      yield;
      if (destination.type === 'CommitSlot') {
        const { signedReceipt } = box.depositSlot(mailbox, destination.attempt, envelope).value;
        // The signed receipt is stored in a step of its own before the record is marked as
        // delivered.
        await device.step((session) => session.depositResult(signedReceipt));
      } else if (box.deposit(mailbox, envelope).state === 'refused') continue;
      // Until this is stored the record stays in the outbox, so a round that ends early sends it
      // again.
      await device.step((session) => session.outboundDelivered([recordId]));
      // Whatever else was in the outbox waits: the slot is read first, and then `send` starts from
      // a fresh list.
      if (destination.type === 'CommitSlot') return true;
    }
    return false;
  }

  // Reading runs until the slot is empty, then sending starts; a commit that went out begins both
  // anew. Old slots come last, once nothing more moves the session on.
  do {
    while (yield* read());
  } while (yield* send());
  yield* lookBack();
}

/** Rounds of all, one after the other, as often as a commit and what follows from it need. */
export async function settle(devices: readonly Device[], world: World, rounds = 3): Promise<void> {
  for (let turn = 0; turn < rounds; turn++) {
    // Each device finishes its round before the next begins, so the order of the array decides who
    // reaches the commit slot first.
    for (const device of devices) for await (const _ of round(device, world));
  }
}

const newWorld = (): World => ({
  now: 1_767_225_600,
  box: createMlsBox(createNodeKey(new Uint8Array(32).fill(7))),
});

/** Ann has made the group and is its admin, and the others are in. */
export async function groupOf(size: 2 | 3 | 4) {
  const world = newWorld();
  const all = Array.from({ length: size }, () => new Device(world));
  const [ann, ...others] = all as [Device, ...Device[]];
  await ann.create();
  await ann.add(...others);
  // One round is enough because Ann comes first: her commit and what follows from it are in the
  // box before the others read.
  await settle(all, world, 1);
  const leafIds = await Promise.all(all.map((device) => device.read(({ ownLeafId }) => ownLeafId)));
  // Called without devices, `rounds` runs everyone.
  return { world, all, leafIds, rounds: (...who: readonly Device[]) => settle(who.length ? who : all, world) };
}

/**
 * Sorted like `personas`, so that the two can be compared whatever the order of the members. `map`
 * makes a new array, so sorting leaves the session's own list alone.
 */
export const membersOf = (device: Device) =>
  device.read(({ members }) => members.map(({ identity }) => identity).sort());
export const personas = (...devices: readonly Device[]) => devices.map(({ persona }) => persona).sort();
