import * as Y from 'yjs';
import { type SharedMap, write } from '../document/shared-map.ts';
import { MAX_UPDATE_BYTES } from '../encoding/kinds.ts';
import { type OwnEdit, readOwnEdit } from '../session/commit.ts';
import type { ClockId } from '../store/received-rows.ts';
import type { IntentValue, ReplayIntent } from './own-intents.ts';

/** An edit of this device with its place in the document. */
export type PlacedIntent = { readonly intent: ReplayIntent; readonly container: SharedMap };

/** One edit in which several were made again. */
export type ReplayRun = OwnEdit & { readonly sources: readonly ClockId[] };

/** What an entry takes beside its key and its value. */
const PLACE_BYTES = 32;
const SPARE_BYTES = 1024;

/** Writes them under the document's client id, in as few edits as can travel. */
export function replayIntents(
  doc: Y.Doc,
  placed: readonly PlacedIntent[],
  mostBytes = MAX_UPDATE_BYTES,
): { readonly runs: readonly ReplayRun[]; readonly tooLarge: readonly ReplayIntent[] } {
  const tooLarge: ReplayIntent[] = [];
  const groups: PlacedIntent[][] = [];
  let left = 0;
  for (const each of placed) {
    const size = sizeOf(doc, each.intent);
    if (size > mostBytes - SPARE_BYTES) {
      tooLarge.push(each.intent);
      continue;
    }
    if (size > left) {
      groups.push([]);
      left = mostBytes - SPARE_BYTES;
    }
    groups.at(-1)?.push(each);
    left -= size;
  }
  return { runs: groups.map((group) => writeRun(doc, group)), tooLarge };
}

export function writeIntent({ intent, container }: PlacedIntent): void {
  write(container, intent.key, build(intent.value));
}

function writeRun(doc: Y.Doc, group: readonly PlacedIntent[]): ReplayRun {
  const edits: OwnEdit[] = [];
  const hear = (update: Uint8Array, _origin: unknown, _doc: Y.Doc, transaction: Y.Transaction) =>
    void edits.push(readOwnEdit(update, transaction));
  doc.on('update', hear);
  try {
    doc.transact(() => group.forEach(writeIntent));
  } finally {
    doc.off('update', hear);
  }
  const [edit, second] = edits;
  if (!edit || second) throw new Error('intent replay did not produce exactly one local update');
  return { ...edit, sources: group.map(({ intent }) => intent.source) };
}

function build(value: IntentValue): unknown {
  if (value.kind === 'any') return value.value;
  const map: SharedMap = new Y.Map();
  for (const [key, member] of value.entries) write(map, key, build(member));
  return map;
}

function sizeOf({ clientID }: Y.Doc, { key, value }: ReplayIntent): number {
  const alone = Object.assign(new Y.Doc(), { clientID });
  write(alone.getMap('records'), key, build(value));
  const { length } = Y.encodeStateAsUpdate(alone);
  alone.destroy();
  return length + PLACE_BYTES;
}
