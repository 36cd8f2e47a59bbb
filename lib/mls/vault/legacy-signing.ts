/*
 * Signs leaf bindings and computes rendezvous secrets for personas whose records are still in the
 * older database. It builds a `VaultAccess` over those records and hands it to enrolment, consent
 * and leaf binding signing, which therefore need not know how the records are kept. A call passes
 * through `transact`, takes the lock, checks that the persona has not moved, and works on a record
 * that `readRecord` puts together and `writeRecord` takes apart again. The rendezvous secret goes
 * another way: its key comes from the caller's `source`, and its reply is remembered until it is
 * accepted.
 */
import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../../check.ts';
import { fromUtf8, toHex, utf8, wipe } from '../../crypto/bytes.ts';
import { isXOnlyPubkey, sharedSecret } from '../../crypto/nostr-keys.ts';
import type { Lock } from '../../flow/lock.ts';
import type { RendezvousChild, RevisionSignal } from '../../storage/rendezvous-vault.ts';
import { type Consent, createConsent } from './consent.ts';
import { createEnrolment, type Enrolment, viewOf } from './enrol-device.ts';
import { LEGACY_DATABASE, type LegacyRecords, withLegacyRecords } from './legacy-records.ts';
import { createPendingReplies } from './pending-replies.ts';
import { createContexts, type VaultAccess, type VaultContext } from './record-access.ts';
import { LONGEST_SIGN_SECONDS } from './sign-journal.ts';
import { createLeafBindingSigning, type LeafBindingSigning } from './sign-leaf-binding.ts';
import { encodeVaultRecord, readVaultRecord, type TypedVaultRecord, type VaultDevice } from './vault-record.ts';
import { granted, refused, type VaultResult } from './vault-result.ts';

/** A request for the secret that this person's rendezvous key has in common with another one. */
export type EcdhRequest = {
  readonly v: 1;
  readonly operation: string;
  readonly peer_rz: string;
  /** Whole seconds. */
  readonly expires_at: number;
};

/**
 * Must be given back to `acceptEcdhReply` as the very object that was handed out; a copy is
 * refused.
 */
export type EcdhReply = {
  readonly v: 1;
  readonly operation: string;
  readonly peer_rz: string;
  readonly own_rz: string;
  /** The x coordinate of the common point. */
  readonly shared_x: string;
};

/**
 * The vault of previews, for personas that have not moved to the one with a witness. It signs by the same rules, from its own records. All
 * that belongs to a persona which has moved is refused with an error.
 */
export interface LegacySigning extends Omit<Enrolment, 'renew'>, Consent, LeafBindingSigning {
  readonly context: VaultAccess['context'];
  /** The name of this browser's vault, which is made with the first use. */
  installation(): Promise<string>;
  /**
   * Refuses with "unauthorised" when the persona has no device here.
   */
  device(context: VaultContext): Promise<VaultResult<VaultDevice>>;
  /** Wipes the key that `source` gives. */
  rendezvousEcdhV1(
    context: VaultContext,
    request: EcdhRequest,
    source: () => Promise<RendezvousChild | null>,
  ): Promise<VaultResult<EcdhReply>>;
  /**
   * To be called when the reply is about to be used: it checks again that the context, the request
   * and the deadline still hold.
   */
  acceptEcdhReply(request: EcdhRequest, reply: EcdhReply): VaultResult<EcdhReply>;
  /**
   * Removes the device, journal and policy, and ends the contexts of every window. The
   * installation keeps its name.
   */
  clear(persona: string): Promise<void>;
}

type LegacySigningNeeds = {
  readonly lock: Lock;
  /** Whole seconds. */
  readonly now: () => number;
  readonly signal: RevisionSignal;
  readonly name?: string;
};

const ECDH_FIELDS = ['v', 'operation', 'peer_rz', 'expires_at'];

export function createLegacySigning(needs: LegacySigningNeeds): LegacySigning {
  const { lock, now, signal, name = LEGACY_DATABASE } = needs;
  const context = createContexts(signal);
  const replies = createPendingReplies<EcdhReply>(now);

  // The lock goes by `LEGACY_DATABASE` even when `name` is another database. The migration in
  // `createLegacyVault` takes the same one, so the two never work on the records at once if they
  // share a `Lock`.
  const inTurn = <T>(persona: string, work: (records: LegacyRecords) => Promise<T>): Promise<T> =>
    lock(LEGACY_DATABASE, () => withLegacyRecords(name, persona, work, { isNew: true }));

  // The mark is read in the same turn as the work, so no migration can slip in between. It is
  // written before the new vault adopts the device, so a persona is shut out here even while its
  // move is unfinished.
  const ofPersona = <T>(persona: string, work: (records: LegacyRecords) => Promise<T>): Promise<T> =>
    inTurn(persona, async (records) => {
      if ((await records.read('migration')) === null) return work(records);
      throw new Error('This MLS vault has moved to coordinated storage.');
    });

  const access: VaultAccess = {
    context,

    renew(given) {
      // This has to come before `signal.renew()`, which ends the given context as well. The new
      // context has the same owner but takes its revision from the renewed signal.
      if (!given.current()) return null;
      signal.renew();
      return context(given.principal, given.persona, given.owner);
    },

    async transact({ persona, principal, current }, step) {
      if (!isHexKey(persona) || principal === '') return refused('unauthorised');
      // Asked three times: here before waiting for the lock, again once the record is read, and
      // after the step. A result is dropped if its context ended meanwhile, though what the step
      // has written stays.
      if (!current()) return refused('stale');
      return ofPersona(persona, async (records) => {
        const record = await readRecord(records, persona);
        try {
          if (!current()) return refused('stale');
          const result = await step(record, {
            installation: records.installation,
            write: (next) => writeRecord(records, next),
          });
          return current() ? result : refused('stale');
        } finally {
          // Runs also when the step throws. A step must therefore not keep the secret key for
          // later use.
          wipe(record?.device.secretKey);
        }
      });
    },
  };
  const { enrol } = createEnrolment(access, now);
  const { approve, withdraw, revokeCredential } = createConsent(access, now);
  const { signLeafBindingV1, acceptSignReply } = createLeafBindingSigning(access, now);

  return {
    context,
    enrol,
    withdraw,
    revokeCredential,
    signLeafBindingV1,
    acceptSignReply,
    // This vault signs leaf bindings alone, so a scope for another method, such as
    // 'signBoxRequestV1/1', is turned away before any record is read.
    approve: async (given, scope) =>
      scope.method === 'signLeafBindingV1/1' ? approve(given, scope) : refused('malformed'),

    // Goes past the check for a move, because the name belongs to the browser and not to a
    // persona.
    installation: () => inTurn('', async ({ installation }) => installation),
    device: (given) =>
      access.transact(given, (record) => (record ? granted(viewOf(record.device)) : refused('unauthorised'))),

    // Reads no vault records and takes no lock. All that can be judged from the request is judged
    // before `source` is called, so that a bad request brings no secret key into memory.
    async rendezvousEcdhV1(given, asked, source) {
      if (!given.current()) return refused('stale');
      const request = readEcdhRequest(asked);
      if (!request.ok) return request;
      const { operation, peer_rz, expires_at: deadline } = request.value;
      if (deadline < now()) return refused('expired');
      if (deadline > now() + LONGEST_SIGN_SECONDS || !isXOnlyPubkey(peer_rz)) return refused('malformed');
      const child = await source();
      let shared: Uint8Array | null = null;
      try {
        // The context may have ended while `source` was at work.
        if (!given.current()) return refused('stale');
        // A missing child gives undefined here, which equals no persona, so it is refused in the
        // same way.
        if (child?.receipt.identity !== given.persona) return refused('unauthorised');
        const own_rz = child.receipt.rendezvousPubkey;
        if (own_rz === peer_rz) return refused('malformed');
        shared = sharedSecret(child.secretKey, peer_rz);
        // Frozen, so that the fields cannot change between handing out and accepting.
        const reply = Object.freeze({ v: 1, operation, peer_rz, own_rz, shared_x: toHex(shared) });
        // There is no second time limit here, so the deadline alone decides.
        const validBefore = Number.POSITIVE_INFINITY;
        return replies.handOut(reply, { context: given, request: textOf(request.value), validBefore, deadline });
      } finally {
        // Both are wiped on every way out, also when the child turns out to belong to another
        // persona.
        wipe(shared);
        wipe(child?.secretKey);
      }
    },

    acceptEcdhReply(asked, reply) {
      const request = readEcdhRequest(asked);
      return request.ok ? replies.accept(reply, textOf(request.value)) : request;
    },

    clear: (persona) =>
      ofPersona(persona, async (records) => {
        // Comes first, so that no context from before is still current once the records are gone.
        signal.renew();
        await records.remove(['device', 'journal', 'policy']);
      }),
  };
}

/** Previews kept the parts of a record apart, and neither a list of former devices nor a mark that it has moved. */
async function readRecord(records: LegacyRecords, persona: string): Promise<TypedVaultRecord | null> {
  const device = await records.read('device');
  // The device decides whether there is a record: without it, a leftover policy or journal counts
  // for nothing.
  if (device === null) return null;
  const { installation } = records;
  const policy = (await records.read('policy')) ?? { approved: [], revoked: [] };
  const journal = ((await records.read('journal')) ?? []) as readonly object[];
  const entries = journal.map((entry) => {
    // The entry is spread last, so its own values win over the defaults, and `generation` is then
    // left out: { generation: 1048577, revision: 'another' } becomes { revision: 'another' }.
    const { generation: _, ...rest } = { revision: '', generation: 0, ...entry };
    return rest;
  });
  const whole = { version: 1, persona, installation, device, policy, journal: entries, retired: [], migrated: false };
  const bytes = utf8(JSON.stringify(whole));
  try {
    const record = readVaultRecord(bytes, { persona, installation });
    // Null would tell the steps that there is no device, so damage must be an error.
    if (!record) throw new Error('An MLS vault record is malformed.');
    return record;
  } finally {
    wipe(bytes);
  }
}

async function writeRecord(records: LegacyRecords, record: TypedVaultRecord): Promise<void> {
  const bytes = encodeVaultRecord(record);
  try {
    const { device, policy, journal } = JSON.parse(fromUtf8(bytes));
    // Puts back the `generation` that `readRecord` leaves out. Only device, policy and journal are
    // stored; the other fields are filled in anew at each reading.
    const entries = (journal as readonly object[]).map((entry) => ({ generation: 0, ...entry }));
    await records.write({ device, policy, journal: entries });
  } finally {
    wipe(bytes);
  }
}

function readEcdhRequest(value: unknown): VaultResult<EcdhRequest> {
  if (!isRecord(value)) return refused('malformed');
  const { v, operation, peer_rz, expires_at } = value;
  // Another version is told apart before the fields are checked, since it may well have different
  // ones. A missing version is left to the next check.
  if (v !== undefined && v !== 1) return refused('unsupported');
  if (!hasExactly(value, ECDH_FIELDS) || !isHexKey(operation) || !isHexKey(peer_rz)) return refused('malformed');
  if (!isWholeNumber(expires_at) || expires_at < 0) return refused('malformed');
  return granted({ v: 1, operation, peer_rz, expires_at });
}

/**
 * The order is fixed whatever the order in the caller's object, and neither hex nor a number can
 * contain the separator, so different requests give different texts.
 */
const textOf = ({ operation, peer_rz, expires_at }: EcdhRequest): string => [operation, peer_rz, expires_at].join('|');
