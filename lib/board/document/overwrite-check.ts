import * as Y from 'yjs';
import { type StrippedUpdate, stripDeleteSet } from './update-shape.ts';

export type OverwriteCheck = { readonly ok: true } | { readonly ok: false; readonly reason: string };

/**
 * An edit travels without its deletions. So it may delete nothing but what it writes over, which others then remove by themselves. Looks at
 * one local transaction after it has run.
 */
export function checkLocalOverwrite({ doc, deleteSet, beforeState, afterState }: Y.Transaction): OverwriteCheck {
  const isNew = ({ client, clock }: Y.ID) =>
    clock >= (beforeState.get(client) ?? 0) && clock < (afterState.get(client) ?? 0);
  const isOverwritten = ({ parentSub, right }: Y.Item) => parentSub !== null && right !== null && isNew(right.id);
  const wasDeletedBefore = ({ id, deleted }: Y.Item) => deleted && !isNew(id) && !Y.isDeleted(deleteSet, id);

  for (const [client, ranges] of deleteSet.clients) {
    for (const { clock, len } of ranges) {
      for (const item of itemsIn(doc, client, clock, clock + len)) {
        const holders = holdersOf(item);
        if (isOverwritten(item) || holders.some((holder) => isOverwritten(holder) || wasDeletedBefore(holder)))
          continue;
        const place = `${client}:${item.id.clock} (key ${JSON.stringify(item.parentSub)})`;
        return refused(
          `bare delete: ${place} was deleted without a qualifying overwrite or an already-deleted ancestor`,
        );
      }
    }
  }
  for (const [client, end] of afterState) {
    for (const { id, content } of itemsIn(doc, client, beforeState.get(client) ?? 0, end)) {
      if (!(content instanceof Y.ContentType) || content.type instanceof Y.Map) continue;
      return refused(`created a ${content.type.constructor.name}, which is not a map, at ${client}:${id.clock}`);
    }
  }
  return { ok: true };
}

/** The form in which a local edit is kept and sent. */
export function stripUpdateAfterOverwriteCheck(transaction: Y.Transaction, update: Uint8Array): StrippedUpdate {
  const checked = checkLocalOverwrite(transaction);
  return checked.ok ? stripDeleteSet(update) : checked;
}

function* itemsIn({ store }: Y.Doc, client: number, start: number, end: number): Iterable<Y.Item> {
  const structs = store.clients.get(client);
  if (!structs || start >= end) return;
  for (let index = Y.findIndexSS(structs, start); index < structs.length; index++) {
    const struct = structs[index];
    if (!struct || struct.id.clock >= end) return;
    if (struct instanceof Y.Item) yield struct;
  }
}

/** The entries in whose maps an item lies, from the innermost outwards. */
function holdersOf(item: Y.Item): readonly Y.Item[] {
  const holder = item.parent instanceof Y.AbstractType ? item.parent._item : null;
  return holder ? [holder, ...holdersOf(holder)] : [];
}

const refused = (reason: string) => ({ ok: false, reason }) as const;
