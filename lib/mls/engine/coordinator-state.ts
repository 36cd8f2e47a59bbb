import { concatBytes, fromUtf8, isSameBytes, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { engineError } from './engine-error.ts';
import type { Coordinator, CustodyObject, Decision, Genesis, SessionMark, WitnessAnswer } from './types.ts';
import {
  advanceRequest,
  numberBytes,
  RECEIPT_BYTES,
  type Receipt,
  readNumber,
  readReceipt,
  readRequest,
  reminder,
} from './witness-messages.ts';

/**
 * What a witness says, and what follows. It knows the number and the digest of the newest state that it has confirmed.
 *
 * | the witness's number and digest | nothing staged | something staged |
 * |---|---|---|
 * | both as stored | active | resend |
 * | one further, with the staged digest | fenced | promote |
 * | further, anything else | fenced | fenced |
 * | behind what is stored | resend, with a reminder | the same |
 * | no answer, a refusal | wait | wait |
 * | retired | fenced | fenced |
 *
 * It is behind when its keeper has put back an old disk. For that no group may end: the witness finds its own signature on the
 * reminder, and takes number and digest from there.
 */

type State = Genesis & {
  /** Counts what the witness has confirmed. */
  number: bigint;
  /** The digest of the active objects. */
  digest: Uint8Array;
  /** Digest of the staged objects. */
  next: Uint8Array | null;
  /** The receipt with which the witness confirmed the active objects. Null for the first, empty state. */
  receipt: Uint8Array | null;
  fenced: string | null;
  isReplaced: boolean;
  isRetired: boolean;
};

type Told = Receipt & { readonly bytes: Uint8Array };

const VERSION = 1;
const KEY_BYTES = 32;
const LAST_NUMBER = 2n ** 64n - 1n;

const WAIT: Decision = { type: 'wait' };

export const coordinatorObjectHash = (sealed: Uint8Array): Uint8Array => sha256(sealed);

export function coordinatorGenesis(genesis: Genesis): { readonly state: Uint8Array; readonly digest: Uint8Array } {
  const digest = digestOf(genesis, 0n, []);
  const nothing = { next: null, receipt: null, fenced: null, isReplaced: false, isRetired: false };
  return { state: writeState({ ...genesis, number: 0n, digest, ...nothing }), digest };
}

/** Throws "CoordinatorMalformed" for a state that does not belong to these objects. */
export function openCoordinator(
  bytes: Uint8Array,
  active: readonly CustodyObject[],
  staged: readonly CustodyObject[] | null,
): Coordinator {
  const state = openState(bytes, active, staged);
  let [confirmed, candidate] = [active, staged];
  let request: Uint8Array = new Uint8Array();
  /** The witness's latest word on this subject. */
  let told: Told | null = null;
  let refused = false;

  const ask = (asked: Uint8Array): Uint8Array => {
    request = asked.slice();
    return asked;
  };

  function hear(answer: WitnessAnswer): void {
    refused = answer.type === 'refused';
    const bytes = answer.type === 'receipt' ? answer.receipt.slice() : null;
    const receipt = bytes && readReceipt(bytes, { request, subject: state.subject, witness: state.witness });
    told = receipt && { ...receipt, bytes };
    if (told?.isRetired) state.isRetired = true;
  }

  function decide(answer: WitnessAnswer): Decision {
    hear(answer);
    const decision = told ? follows(state, told) : WAIT;
    if (decision.type === 'fenced') state.fenced = decision.reason;
    return decision;
  }

  const sessionMarks = (): readonly SessionMark[] =>
    confirmed.flatMap((each) =>
      each.type === 'session' ? [{ session: each.session, generation: each.generation }] : [],
    );

  function resend(): Uint8Array {
    if (told && told.number < state.number && state.receipt) return ask(reminder(state.receipt));
    if (!state.next) throw new Error('Nothing waits for the witness.');
    return ask(advanceRequest(state, state, state.next));
  }

  const isRetiring = () => state.isReplaced && !state.isRetired;

  return {
    get state() {
      return writeState(state);
    },
    get fenced() {
      return state.fenced;
    },
    get retiring() {
      return isRetiring();
    },
    get refused() {
      return refused;
    },

    read: () => ask(readRequest(state)),
    onRead: decide,
    resend,
    onAdvance: decide,

    stage(objects) {
      if (state.next) throw new Error('The last change still waits for the witness.');
      if (isSameBytes(digestOf(state, state.number, objects), state.digest)) throw engineError('Unchanged');
      if (state.number === LAST_NUMBER) throw engineError('SequenceExhausted');
      state.next = digestOf(state, state.number + 1n, objects);
      candidate = objects;
      return { state: writeState(state), staged: resend };
    },

    promote() {
      if (!told || !candidate || follows(state, told).type !== 'promote') {
        throw new Error('The witness has confirmed nothing new.');
      }
      Object.assign(state, { number: told.number, digest: told.digest, next: null, receipt: told.bytes });
      [confirmed, candidate] = [candidate, null];
      return { state: writeState(state), promoted: sessionMarks };
    },

    sessionMarks,

    installationReplaced() {
      state.isReplaced = true;
      state.fenced ??= 'installation-replaced';
    },

    retiringRead: () => (isRetiring() ? ask(readRequest(state)) : null),

    onRetiringRead(answer) {
      hear(answer);
      // a subject that was never enrolled need not be retired
      if (refused && state.number === 0n && !state.next) state.isRetired = true;
    },
  };
}

function follows(state: State, told: Told): Decision {
  if (told.isRetired) return { type: 'fenced', reason: 'retired' };
  if (told.number < state.number) return { type: 'resend' };
  if (told.number === state.number && isSameBytes(told.digest, state.digest)) {
    return { type: state.next ? 'resend' : 'active' };
  }
  const isStaged = told.number === state.number + 1n && state.next !== null && isSameBytes(told.digest, state.next);
  return isStaged ? { type: 'promote' } : { type: 'fenced', reason: 'older-state' };
}

function openState(
  bytes: Uint8Array,
  active: readonly CustodyObject[],
  staged: readonly CustodyObject[] | null,
): State {
  const state = readState(bytes);
  if (state && belongTogether(state, active, staged)) return state;
  throw engineError('CoordinatorMalformed');
}

function belongTogether(
  state: State,
  active: readonly CustodyObject[],
  staged: readonly CustodyObject[] | null,
): boolean {
  if (state.isReplaced) return true; // its objects may be gone
  if (!isSameBytes(digestOf(state, state.number, active), state.digest)) return false;
  if (!state.next || !staged) return !state.next && !staged;
  return isSameBytes(digestOf(state, state.number + 1n, staged), state.next);
}

/** The number is part of it: going back to the very objects of before is a change like any other. */
function digestOf(
  { subject, installation }: Omit<Genesis, 'witness'>,
  number: bigint,
  objects: readonly CustodyObject[],
): Uint8Array {
  const parts = objects.flatMap((each) =>
    each.type === 'vault'
      ? [Uint8Array.of(1), numberBytes(BigInt(each.record.length)), each.record, each.sealedHash]
      : [Uint8Array.of(2), each.session, numberBytes(each.generation), each.snapshotHash],
  );
  return sha256(concatBytes(utf8('quendle.custody.v1'), subject, installation, numberBytes(number), ...parts));
}

/**
 * The fields of the state, in this order: the four marks, the keys, the number, both digests, the receipt, and the reason why it is fenced.
 */
const KEYS_AT = 5;
const NUMBER_AT = KEYS_AT + 3 * KEY_BYTES;
const DIGEST_AT = NUMBER_AT + 8;
const NEXT_AT = DIGEST_AT + KEY_BYTES;
const RECEIPT_AT = NEXT_AT + KEY_BYTES;
const REASON_AT = RECEIPT_AT + RECEIPT_BYTES;

function writeState(state: State): Uint8Array {
  const { subject, installation, witness, number, digest, next, receipt, fenced, isReplaced, isRetired } = state;
  return concatBytes(
    Uint8Array.of(VERSION, ...[next, receipt, isReplaced, isRetired].map((mark) => (mark ? 1 : 0))),
    subject,
    installation,
    witness,
    numberBytes(number),
    digest,
    next ?? new Uint8Array(KEY_BYTES),
    receipt ?? new Uint8Array(RECEIPT_BYTES),
    utf8(fenced ?? ''),
  );
}

function readState(bytes: Uint8Array): State | null {
  if (bytes.length < REASON_AT || bytes[0] !== VERSION) return null;
  const key = (at: number) => bytes.slice(at, at + KEY_BYTES);
  const [hasNext, hasReceipt, isReplaced, isRetired] = [...bytes.subarray(1, KEYS_AT)].map((mark) => mark === 1);
  return {
    subject: key(KEYS_AT),
    installation: key(KEYS_AT + KEY_BYTES),
    witness: key(KEYS_AT + 2 * KEY_BYTES),
    number: readNumber(bytes, NUMBER_AT),
    digest: key(DIGEST_AT),
    next: hasNext ? key(NEXT_AT) : null,
    receipt: hasReceipt ? bytes.slice(RECEIPT_AT, REASON_AT) : null,
    fenced: fromUtf8(bytes.subarray(REASON_AT)) || null,
    isReplaced: isReplaced === true,
    isRetired: isRetired === true,
  };
}
