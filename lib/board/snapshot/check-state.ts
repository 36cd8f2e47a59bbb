import { createDecoder } from 'lib0/decoding';
import * as Y from 'yjs';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { messageOf } from '../../message-of.ts';
import { BOARD_MAPS } from '../document/update-shape.ts';
import { canonicalDigest } from '../encoding/canonical-json.ts';
import { MAX_CLOCK } from '../encoding/kinds.ts';
import { canonicalStateVector, type StateVector } from '../encoding/state-vector.ts';
import { type Checked, checked, must, refuse } from '../wire/checked.ts';

/** The marks by which a snapshot names its board: the hash of the state vector, and the digest of the content. */
type StateMarks = { readonly svh: string; readonly dg: string };

export const MAX_STATE_BYTES = 2 ** 24;
const MAX_STRUCTS = 2 ** 22;

/** The bits that tell the kind of a struct, in the library's encoding. */
const KIND_BITS = 0b1_1111;
const SKIP = 10;

/** A digest that is the same on all devices whose boards have the same content. */
export const documentDigest = (doc: Y.Doc): string =>
  canonicalDigest(Object.fromEntries(Array.from(BOARD_MAPS, (name) => [name, doc.getMap(name).toJSON()])));

/** Gives the marks for a snapshot of this state. Throws for a state that no device could read. */
export function describeState(state: Uint8Array): StateMarks & { readonly stateVector: Uint8Array } {
  const doc = new Y.Doc();
  try {
    readState(state, doc);
    const stateVector = canonicalStateVector(doc);
    return { stateVector, svh: toHex(sha256(stateVector)), dg: documentDigest(doc) };
  } finally {
    doc.destroy();
  }
}

/** Checks a snapshot's state, and gives its document. The caller destroys that. Never throws. */
export function checkSnapshotState(state: Uint8Array, marks: StateMarks): Checked<Y.Doc> {
  return checkDocument(state, marks, () => {});
}

/** Checks a snapshot's state that may go no further than the edits of earlier epochs count. */
export function checkSnapshotAgainstCuts(
  state: Uint8Array,
  marks: StateMarks,
  cuts: readonly StateVector[],
): Checked<Y.Doc> {
  if (state.length > MAX_STATE_BYTES) return { ok: false, reason: 'snapshot exceeds byte bound' };
  return checkDocument(state, marks, ({ store }) => {
    const isWithin = ([client, clock]: readonly [number, number]) => Y.getState(store, client) <= clock;
    must(
      cuts.every((cut) => [...cut].every(isWithin)),
      'snapshot exceeds a held frozen cut',
    );
  });
}

function checkDocument(state: Uint8Array, marks: StateMarks, check: (doc: Y.Doc) => void): Checked<Y.Doc> {
  const doc = new Y.Doc();
  const result = attempt(() => {
    readState(state, doc);
    const vectorHash = toHex(sha256(canonicalStateVector(doc)));
    must(vectorHash === marks.svh, 'snapshot state-vector hash does not match svh');
    must(documentDigest(doc) === marks.dg, 'snapshot digest does not match dg');
    check(doc);
    return doc;
  });
  if (!result.ok) doc.destroy();
  return result;
}

function attempt<T>(check: () => T): Checked<T> {
  try {
    return checked(check);
  } catch (error) {
    return { ok: false, reason: `snapshot cannot be decoded or applied: ${messageOf(error)}` };
  }
}

function readState(state: Uint8Array, doc: Y.Doc): void {
  const decoder = createDecoder(state);
  Y.readUpdateV2(decoder, doc, null, new BoundedDecoder(decoder));
  const { clients, pendingStructs, pendingDs } = doc.store;
  must(!pendingStructs && !pendingDs, 'snapshot leaves pending structs or delete sets');
  const isWithin = (client: number) => Y.getState(doc.store, client) <= MAX_CLOCK;
  must([...clients.keys()].every(isWithin), 'snapshot clock exceeds bound');
}

/** Checks the structs while the library reads them: decoding them once before would take half as long again. */
class BoundedDecoder extends Y.UpdateDecoderV1 {
  #structs = 0;

  override readInfo(): number {
    const info = super.readInfo();
    this.#structs += 1;
    if (this.#structs > MAX_STRUCTS) refuse('snapshot struct count exceeds bound');
    if ((info & KIND_BITS) === SKIP) refuse('snapshot contains a Skip struct');
    return info;
  }

  override readLen(): number {
    const length = super.readLen();
    return length <= MAX_CLOCK ? length : refuse('snapshot struct length exceeds bound');
  }
}
