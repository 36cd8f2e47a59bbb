/** A name stays so long after the last word, so that the line can be read. */
const NAME_HELD_MS = 1000;

export type SpeakingLine = {
  /** Empty while nobody speaks. */
  readonly text: string;
  /** When it has to be asked again, in milliseconds. */
  readonly recheckIn: number | null;
};

type Speaker = { readonly id: string; readonly name: string; readonly isSpeaking: boolean };

/** Says in words who of the others speaks. `now` is in milliseconds that never go back. */
export function createSpeakingLine(): (others: readonly Speaker[], now: number) => SpeakingLine {
  /** By person, until when their name stays. Whoever spoke first stands first. */
  const held = new Map<string, number>();
  return (others, now) => {
    const names = new Map(others.map(({ id, name }) => [id, name]));
    for (const { id, isSpeaking } of others) if (isSpeaking) held.set(id, now + NAME_HELD_MS);
    for (const [id, until] of held) if (until <= now || !names.has(id)) held.delete(id);
    if (held.size === 0) return { text: '', recheckIn: null };
    return {
      text: `Speaking: ${Array.from(held.keys(), (id) => names.get(id)).join(', ')}`,
      recheckIn: Math.min(...held.values()) - now,
    };
  };
}
