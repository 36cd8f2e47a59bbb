import { createEncoder, toUint8Array, writeUint8Array, writeVarUint } from 'lib0/encoding';
import { onTestFinished, vi } from 'vitest';
import * as Y from 'yjs';

/** A write to the board's name. One that is longer than 1 is made of removed writes that the library has joined. */
export type Write = {
  readonly client: number;
  readonly clock: number;
  readonly length: number;
  readonly origin: Y.ID | null;
};

export const writeOf = (client: number, clock: number, origin: Y.ID | null = null, length = 1): Write => ({
  client,
  clock,
  length,
  origin,
});

/** A change with any writes. A member's own program can send it. */
export function changeOf(writes: readonly Write[]): Uint8Array {
  const sections = new Map<number, Write[]>();
  for (const each of writes) {
    const own = sections.get(each.client);
    if (own) own.push(each);
    else sections.set(each.client, [each]);
  }
  const update = createEncoder();
  writeVarUint(update, sections.size);
  for (const [client, own] of sections) {
    const items = new Y.UpdateEncoderV1();
    for (const { clock, length, origin } of own) {
      const content = length > 1 ? new Y.ContentDeleted(length) : new Y.ContentAny([`${client}:${clock}`]);
      new Y.Item(Y.createID(client, clock), null, origin, null, null, 'meta' as never, 'name', content).write(items, 0);
    }
    for (const number of [own.length, client, own[0]?.clock ?? 0]) writeVarUint(update, number);
    writeUint8Array(update, toUint8Array(items.restEncoder));
  }
  writeVarUint(update, 0);
  return toUint8Array(update);
}

export const times = <T>(count: number, make: (index: number) => T) =>
  Array.from({ length: count }, (_, index) => make(index));

/**
 * The transactions on any board from now on: how many clocks each has brought, and how many the board has then. At its end, the library looks
 * over the whole board.
 */
export function watchTransactions(): readonly { readonly brought: number; readonly size: number }[] {
  const seen: { readonly brought: number; readonly size: number }[] = [];
  const { emit } = Y.Doc.prototype;
  const sumOf = (clocks: ReadonlyMap<number, number>) => [...clocks.values()].reduce((sum, clock) => sum + clock, 0);
  const watch = vi.spyOn(Y.Doc.prototype, 'emit').mockImplementation(function (this: Y.Doc, name, args) {
    if (name === 'afterTransaction') {
      const { beforeState, afterState } = args[0] as Y.Transaction;
      const size = sumOf(afterState);
      seen.push({ brought: size - sumOf(beforeState), size });
    }
    return emit.call(this, name, args);
  });
  onTestFinished(watch.mockRestore);
  return seen;
}
