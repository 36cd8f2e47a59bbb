/*
 * Keeps mailboxes, package registrations and commit slots in memory, and signs receipts with the
 * key of the node. A registration ties a package to a mailbox; deposits there then tell whether
 * anything was acknowledged in it, and `ack` is what turns that to true. Records are known by the
 * hash of their envelope and stay until they are acknowledged, however often they are fetched. A
 * slot keeps its first envelope for each attempt.
 */
import { concatBytes, fromHex, randomBytes, toHex, utf8 } from '../lib/crypto/bytes.ts';
import { sha256 } from '../lib/crypto/hash.ts';
import { slotReceiptText } from '../lib/mls/engine/slot-receipt.ts';
import type { NodeKey } from './box.ts';

type Filled = { readonly envelope: Uint8Array; readonly receipt: string };

/** By the hash of its envelope, each record. */
type Mailbox = Map<string, { readonly at: number; readonly envelope: Uint8Array }>;

const MOST_IN_PAGE = 64;
/** The most bytes of envelopes in one answer. One that is longer comes alone. */
const MOST_BYTES_IN_PAGE = 1_048_620;

/** What a home server keeps for private groups: their mailboxes, packages of guests, and what was first in each commit slot. */
export function createMlsBox(node: NodeKey, { capacity = 1024, installation = toHex(randomBytes(32)) } = {}) {
  const homeBox = toHex(node.bytes);
  const mailboxes = new Map<string, Mailbox>();
  const slots = new Map<string, Filled>();
  /** By the mailbox for the Welcome. */
  const packages = new Map<string, { readonly id: string; readonly isFetched: boolean }>();
  // One count serves all mailboxes and never goes back, so it orders records across them and can
  // mark where a page ended, even after some were deleted.
  let count = 0;

  const ok = <T>(value: T) => ({ state: 'ok', value }) as const;
  // The empty map for an unknown mailbox is not stored here, so merely asking leaves nothing
  // behind. A deposit has to put it in place.
  const recordsIn = (mailbox: string) => mailboxes.get(mailbox) ?? (new Map() as Mailbox);

  function signed(slot: string, attempt: number, receipt: string): Uint8Array {
    // The attempt takes four bytes, highest first: 258 becomes 0, 0, 1, 2.
    const number = new Uint8Array(4);
    new DataView(number.buffer).setUint32(0, attempt);
    const told = concatBytes(Uint8Array.of(1), node.bytes, fromHex(installation + slot), number, fromHex(receipt));
    return concatBytes(told, node.sign(slotReceiptText(told)));
  }

  const box = {
    homeBox,
    installation,
    /** How many records a mailbox takes. */
    capacity,
    /** The answer to "GET /qmls/v1/capabilities". */
    capabilities: () => concatBytes(Uint8Array.of(1), fromHex(installation)),

    /** `request` as a guest's device makes it. What it gives lets an admin add that device. */
    registerPackage(request: Uint8Array): Uint8Array {
      const mailbox = toHex(request.subarray(97, 129));
      // The first registration for a mailbox stands. A repeat must not reset `isFetched`.
      if (!packages.has(mailbox)) packages.set(mailbox, { id: toHex(request.subarray(65, 97)), isFetched: false });
      const label = utf8('Quimsel/invitation/1 package registration\0');
      return concatBytes(request, node.sign(sha256(concatBytes(label, request))));
    },

    hasPackage: (id: string) => [...packages.values()].some((each) => each.id === id),

    // Envelopes already in the mailbox stay; only the tie to the package goes.
    withdrawPackage(id: string) {
      for (const [mailbox, each] of packages) if (each.id === id) packages.delete(mailbox);
    },

    deposit(mailbox: string, envelope: Uint8Array) {
      const records = recordsIn(mailbox);
      const receipt = toHex(sha256(envelope));
      const duplicate = records.has(receipt);
      // A repeated envelope is no new record, so it is accepted even when the mailbox is full.
      if (!duplicate && records.size >= box.capacity) return { state: 'refused', code: 'quota-mailbox' } as const;
      if (!duplicate) mailboxes.set(mailbox, records.set(receipt, { at: ++count, envelope: envelope.slice() }));
      return ok({ duplicate, receipt, welcomeAcknowledged: packages.get(mailbox)?.isFetched ?? null });
    },

    /** One page, oldest first. */
    fetch(asked: readonly string[], after: string | null = null) {
      const rest = asked
        .flatMap((mailbox) => [...recordsIn(mailbox)].map(([receipt, record]) => ({ ...record, mailbox, receipt })))
        .filter(({ at }) => at > Number(after ?? 0))
        .sort((one, other) => one.at - other.at);
      const page: typeof rest = [];
      let bytes = 0;
      for (const record of rest) {
        // The size is added before the test, so the record that would pass the limit waits for the
        // next page. Of three envelopes with 500,000 bytes each, two go out, as the third would
        // make 1,500,000. An empty page takes a record of whatever size, or a large one would
        // block those behind it.
        bytes += record.envelope.length;
        if (page.length === MOST_IN_PAGE || (page.length > 0 && bytes > MOST_BYTES_IN_PAGE)) break;
        page.push(record);
      }
      const records = page.map(({ mailbox, receipt, envelope }) => ({ mailbox, receipt, envelope: envelope.slice() }));
      // `next` is the count of the last record on this page, to be handed back as `after`; null
      // means that nothing is left.
      return ok({ records, next: page.length < rest.length ? String(page.at(-1)?.at) : null });
    },

    ack(mailbox: string, receipt: string) {
      // An acknowledgement marks the package even if its receipt matches no record.
      const waiting = packages.get(mailbox);
      if (waiting) packages.set(mailbox, { ...waiting, isFetched: true });
      return ok({ acked: recordsIn(mailbox).delete(receipt) ? 1 : 0 });
    },

    depositSlot(slot: string, attempt: number, envelope: Uint8Array) {
      const place = `${slot} ${attempt}`;
      const receipt = toHex(sha256(envelope));
      const first = slots.get(place) ?? { envelope: envelope.slice(), receipt };
      // This has to be found out before the slot is written below, which would make every attempt
      // look filled. Whoever comes too late gets the receipt of the envelope that won, not of
      // their own.
      const outcome = !slots.has(place) ? 'won' : first.receipt === receipt ? 'duplicate' : 'taken';
      slots.set(place, first);
      return ok({
        outcome,
        attempt,
        receipt: first.receipt,
        signedReceipt: signed(slot, attempt, first.receipt),
      } as const);
    },

    slotStatus(slot: string, attempt: number) {
      const filled = slots.get(`${slot} ${attempt}`);
      if (!filled) return ok({ state: 'empty' } as const);
      const signedReceipt = signed(slot, attempt, filled.receipt);
      return ok({ state: 'filled', attempt, signedReceipt, envelope: filled.envelope.slice() } as const);
    },
  };
  return box;
}
