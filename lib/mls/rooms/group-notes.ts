import { fromUtf8, toHex, utf8 } from '../../crypto/bytes.ts';
import type { PersonaTransaction, PersonaView } from '../custody/types.ts';
import { hasShape, listOf, type Shape } from '../formats/shape.ts';

/** What this device notes about a group, beside the group's record. */
type GroupNote = { readonly session: string };

/**
 * A list of notes about a person's groups. It is an object of its own, since older programs refuse a group's record that has a field more.
 * Groups go on without it: a damaged list counts as empty.
 */
export function createGroupNotes<T extends GroupNote>(name: string, most: number, fields: Shape) {
  const id = toHex(utf8(name));
  const isList = listOf(most, (value) => hasShape(value, fields));
  return {
    async read(view: PersonaView): Promise<readonly T[]> {
      const bytes = await view.readVault(id);
      if (!bytes) return [];
      try {
        const notes: unknown = JSON.parse(fromUtf8(bytes));
        return isList(notes) ? (notes as T[]) : [];
      } catch {
        return [];
      }
    },

    write: (turn: PersonaTransaction, notes: readonly T[]): Promise<void> =>
      turn.putVault(id, utf8(JSON.stringify(withinLimit(notes, most)))),
  };
}

/** The earliest notes of the group with the most give way: so no member, whatever they do in one group, costs other groups their notes. */
function withinLimit<T extends GroupNote>(notes: readonly T[], most: number): readonly T[] {
  let tooMany = notes.length - most;
  if (tooMany <= 0) return notes;
  const counts = new Map<string, number>();
  for (const { session } of notes) counts.set(session, (counts.get(session) ?? 0) + 1);
  const [longest] = [...counts].sort(([, one], [, other]) => other - one);
  return notes.filter(({ session }) => session !== longest?.[0] || tooMany-- <= 0);
}
