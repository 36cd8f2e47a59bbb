import { toHex, wipe } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { signedLeafBinding } from '../formats/leaf-binding.ts';
import { requestBinding } from './binding-request.ts';
import { engineError } from './engine-error.ts';
import type { Change, Group, SessionState } from './group.ts';
import { requestInvitation, withInvitation, withoutExpired, withResponse } from './invitation.ts';
import { joinWithWelcome } from './join.ts';
import { leavesOf, ownLeafOf } from './leaf.ts';
import { lookBack, passAttempt, possibleSplitIn, withoutOld } from './left-epochs.ts';
import { EPOCHS_KEPT } from './mls.ts';
import { changesIn, mailboxOf, outboxOf, queueText, slotOf, withoutDelivered } from './outbox.ts';
import { nextAttempt, proposeChange, redeposited, settleSlot } from './pending-commit.ts';
import { adminSetCommitment, adminsOf } from './roles.ts';
import { readSlotReceipt, slotNamedIn } from './slot-receipt.ts';
import { encodeSnapshot } from './snapshot.ts';
import { receiveText } from './texts.ts';
import type {
  Delivery,
  GroupEvent,
  MlsSession,
  OutboxRecord,
  Phase,
  ProcessStep,
  RestartClass,
  Step,
  WatchEntry,
} from './types.ts';

type OpenedSession = {
  readonly state: SessionState;
  readonly generation: bigint;
  readonly acked: bigint;
  readonly restart: RestartClass;
  /** Bytes in which its secrets lie. */
  readonly memory: readonly Uint8Array[];
};

const NOT_JOINED = '0'.repeat(64);
/** How long after its end an epoch is still written into: another member's round may be under way. */
const STILL_WRITTEN_SECONDS = 3600;
/** How long the texts of an old epoch hold up the change that would end their reading. A member can write there without end. */
const HELD_SECONDS = 604_800;
const NOTHING: Step = { snapshot: null, events: [], outbound: [] };

/** The one who knows all parts of a group: each call takes the state through one of them, and gives what to store. */
export function createSession(opened: OpenedSession): MlsSession {
  const { restart, memory } = opened;
  let { state, generation, acked } = opened;

  function phase(): Phase {
    if (restart !== 'TrustedLocalRestart') return { type: 'NeedsRecovery', reason: restart };
    if (state.joining) return { type: 'PendingJoin' };
    if (!state.group) return { type: 'Removed' };
    if (state.isElsewhere) return { type: 'NeedsRecovery', reason: 'Installation' };
    return state.group.isBehind ? { type: 'NeedsRecovery', reason: 'Gap' } : { type: 'Active' };
  }

  function active(): SessionState & { readonly group: Group } {
    const { group } = state;
    if (!group || phase().type !== 'Active') throw engineError('NotActive');
    return { ...state, group };
  }

  const changes = (): readonly OutboxRecord[] => (state.group ? changesIn(state.group, state.homeBox) : []);

  function step(next: SessionState, events: readonly GroupEvent[] = []): Step {
    const known = new Set(changes().map(({ recordId }) => recordId));
    state = next;
    generation += 1n;
    return {
      snapshot: { session: state.id, generation, plaintext: encodeSnapshot(state) },
      events,
      outbound: changes()
        .filter(({ recordId }) => !known.has(recordId))
        .map(copied),
    };
  }

  const stepTo = (group: Group | null, events?: readonly GroupEvent[]): Step =>
    group === state.group ? NOTHING : step({ ...state, group }, events);

  const change = async (now: number, wanted: Change): Promise<Step> =>
    stepTo(await proposeChange(active().group, wanted, now));

  const slotReceipt = (group: Group, receipt: Uint8Array) =>
    readSlotReceipt(receipt, { ...state, slot: slotOf(group.places) });

  /** The attempt of the slot for which this envelope came first. */
  function attemptOf({ mailbox: slot, envelope, receipt = new Uint8Array() }: Delivery): number {
    const { attempt, envelopeHash } = readSlotReceipt(receipt, { ...state, slot });
    if (envelopeHash !== toHex(sha256(envelope))) throw engineError('ReceiptInvalid');
    return attempt;
  }

  async function processSlot(group: Group, now: number, delivery: Delivery): Promise<ProcessStep> {
    const { envelope } = delivery;
    if (attemptOf(delivery) !== group.attempt) return refused('Now');
    const settled = await settleSlot(group, envelope, now);
    const done = stepTo(settled.group, settled.events);
    return settled.isAccepted ? accepted(done) : { ...refused('Now'), ...done };
  }

  async function processLeftSlot(group: Group, delivery: Delivery): Promise<ProcessStep> {
    const { mailbox: slot, envelope } = delivery;
    const attempt = attemptOf(delivery);
    const isNext = group.left.some((each) => each.slot === slot && each.attempt === attempt);
    return { ...refused('Now'), ...(isNext && stepTo(await lookBack(group, slot, envelope))) };
  }

  return {
    get id() {
      return state.id;
    },
    get generation() {
      return generation;
    },
    get ackedGeneration() {
      return acked;
    },
    profile: 'InvitationAdmins2',
    get groupId() {
      return state.groupId;
    },
    get installation() {
      return state.joining ? null : state.installation;
    },
    get homeBox() {
      return state.joining ? NOT_JOINED : state.homeBox;
    },
    get phase() {
      return phase();
    },
    get epoch() {
      return state.group?.state.groupContext.epoch ?? null;
    },
    get ownLeafId() {
      return state.ownLeafId;
    },

    get members() {
      const { group } = state;
      if (!group) return [];
      const waiting = new Set(group.welcomes.map(({ route }) => route.leafId));
      return Array.from(leavesOf(group.state.ratchetTree).values(), (binding) => ({
        leafId: binding.leafId,
        identity: binding.credential.pubkey,
        device: binding.device,
        homeBox: binding.homeBox,
        bindingExpiresAt: binding.expiresAt,
        own: binding.leafId === state.ownLeafId,
        pending: waiting.has(binding.leafId),
      }));
    },

    get watchList() {
      return watched(state);
    },
    get outbox() {
      return phase().type === 'Active' ? outboxOf(state).map(copied) : [];
    },

    updateRequired(now) {
      const own = state.group && ownLeafOf(state.group.state);
      return own ? own.expiresAt <= now : false;
    },

    getCurrentAdminRolesV1() {
      const { state: present } = active().group;
      const adminLeafIds = adminsOf(present);
      return {
        version: 1,
        profile: 'InvitationAdmins2',
        policy: 'designated-leaf-admins/1',
        epoch: present.groupContext.epoch,
        adminSetCommitment: adminSetCommitment(adminLeafIds),
        adminLeafIds,
        ownLeafId: state.ownLeafId,
        ownIsAdmin: adminLeafIds.includes(state.ownLeafId),
      };
    },

    get hasOtherAdmin() {
      const { group, ownLeafId } = state;
      return group !== null && adminsOf(group.state).some((leafId) => leafId !== ownLeafId);
    },

    get possibleSplit() {
      return state.group && phase().type === 'Active' ? possibleSplitIn(state.group) : null;
    },

    send: async (body) => stepTo(await queueText(active().group, body.slice())),

    async process(now, given) {
      const envelope = given.envelope.slice();
      const delivery = { ...given, envelope };
      const { group, joining } = state;
      if (restart !== 'TrustedLocalRestart' || !isFromHome(state, delivery)) return refused('Keep');
      if (joining) {
        if (delivery.mailbox !== joining.welcomeMailbox) return refused('Keep');
        const joined = await joinWithWelcome(state, joining, envelope);
        return joined ? accepted(step(joined, [{ type: 'Joined' }])) : refused('Now');
      }
      const entry = watched(state).find(({ mailbox }) => mailbox === delivery.mailbox);
      if (!group || !entry) return refused('Keep');
      if (entry.kind === 'CommitSlot') return processSlot(group, now, delivery);
      if (entry.kind === 'LeftSlot') return processLeftSlot(group, delivery);
      // whatever is wrong with one record, it may not keep this device from those that come after
      const read = await receiveText(group, now, envelope).catch(() => null);
      return read ? accepted(stepTo(read.group, read.events)) : refused('Now');
    },

    add: (now, capabilities) => {
      const newcomers = capabilities.map(({ keyPackage, info }) => ({
        keyPackage: keyPackage.slice(),
        route: info.route,
      }));
      return change(now, { type: 'Add', newcomers });
    },
    remove: (now, leafId) => change(now, { type: 'Remove', leafId }),
    setAdminRolesV1: (now, commitment, admins) => change(now, { type: 'Roles', commitment, admins }),

    prepareUpdate(now, terms) {
      const own = ownLeafOf(active().group.state);
      if (!own) throw engineError('NotActive');
      return requestBinding(now, terms, own.leafId, own.signatureKey);
    },
    completeUpdate: (now, { body }, signature) =>
      change(now, { type: 'Update', binding: signedLeafBinding(body, signature) }),

    prepareAdminInvitation: (now, rendezvousKey, guest) => requestInvitation(active(), now, rendezvousKey, guest),
    completeAdminInvitation: async (now, request, signature) =>
      stepTo(withInvitation(active().group, now, request, signature)),
    issuedInvitation: (id) =>
      state.group?.invitations.find(({ invitationId }) => invitationId === id)?.invitation.slice() ?? null,
    invitationResponse() {
      if (!state.joining) throw engineError('NotActive');
      return state.joining.response.slice();
    },
    recordInvitationResponse: async (now, invitationId, response) =>
      stepTo(withResponse(active().group, now, invitationId, response)),

    tick: async (now) => stepTo(state.group && withoutOld(withoutExpired(state.group, now), now)),

    async observeInstallation(installation) {
      const isElsewhere = installation !== state.installation;
      return isElsewhere === state.isElsewhere ? NOTHING : step({ ...state, isElsewhere });
    },

    outboundDelivered: async (recordIds) => stepTo(withoutDelivered(active(), recordIds)),

    async depositResult(receipt) {
      slotReceipt(active().group, receipt);
      return NOTHING;
    },

    async slotStatus(now, attempt, status, receipt) {
      const { group } = active();
      const left = group.left.find(({ slot }) => slot === slotNamedIn(receipt));
      if (left) {
        const { attempt: filled } = readSlotReceipt(receipt, { ...state, slot: left.slot });
        // what lay there can no longer be had, or lies further on
        const next = status === 'Expired' ? attempt + 1 : filled;
        return attempt === left.attempt && next > attempt ? stepTo(passAttempt(group, left.slot, next)) : NOTHING;
      }
      const told = slotReceipt(group, receipt);
      if (attempt !== group.attempt) return NOTHING;
      if (status === 'Expired') {
        const own = group.pending?.envelope;
        if (!own || toHex(sha256(own)) !== told.envelopeHash) return stepTo({ ...group, isBehind: true });
        const settled = await settleSlot(group, own, now);
        return stepTo(settled.group, settled.events);
      }
      // nothing will ever come for this attempt: the home server names the one that holds the slot
      if (told.attempt <= attempt) throw engineError('ReceiptInvalid');
      return stepTo(nextAttempt(group, told.attempt), redeposited(group, told.attempt));
    },

    async mailboxDrained(now, mailbox) {
      const { group } = state;
      const ended = group?.ended.find((each) => each.mailbox === mailbox);
      if (!group || !ended || now < ended.endedAt + STILL_WRITTEN_SECONDS) return NOTHING;
      const historicalReceiverData = new Map(group.state.historicalReceiverData);
      historicalReceiverData.delete(ended.epoch);
      return stepTo({
        ...group,
        state: { ...group.state, historicalReceiverData },
        ended: group.ended.filter((each) => each !== ended),
      });
    },

    commitAck(confirmed) {
      acked = confirmed;
    },
    free: () => memory.forEach(wipe),
  };
}

const accepted = (done: Step): ProcessStep => ({
  ...done,
  ack: { type: 'AfterCommitAck' },
  outcome: { type: 'Accepted' },
});

/** "Now" for what will never be read: it would stand in the way of all that comes after. */
const refused = (type: 'Now' | 'Keep'): ProcessStep => ({ ...NOTHING, ack: { type }, outcome: { type: 'Refused' } });

const isFromHome = (state: SessionState, { homeBox, installation }: Delivery): boolean =>
  homeBox === state.homeBox && installation === state.installation;

/** Copies a record: the caller that ends a session wipes its memory. */
const copied = (record: OutboxRecord): OutboxRecord => ({ ...record, envelope: record.envelope.slice() });

function watched({ joining, group, homeBox, ownLeafId }: SessionState): readonly WatchEntry[] {
  if (joining) return [{ kind: 'Welcome', mailbox: joining.welcomeMailbox, homeBox }];
  if (!group) return [];
  const { ended, left, places, attempt, isBehind } = group;
  return [
    ...ended.map(({ mailbox, endedAt }, at) => {
      const isNextToGo = at === 0 && ended.length === EPOCHS_KEPT;
      return {
        kind: 'RetainedLeaf',
        mailbox,
        homeBox,
        holdsUntil: isNextToGo ? endedAt + HELD_SECONDS : null,
      } as const;
    }),
    { kind: 'Leaf', mailbox: mailboxOf(places, ownLeafId), homeBox },
    ...(isBehind
      ? []
      : [
          { kind: 'CommitSlot', mailbox: slotOf(places), attempt, homeBox } as const,
          ...left.map(({ slot, attempt }) => ({ kind: 'LeftSlot', mailbox: slot, attempt, homeBox }) as const),
        ]),
  ];
}
