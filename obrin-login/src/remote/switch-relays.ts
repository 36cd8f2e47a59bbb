import type { Nip46Client } from './nip46-client.ts';

/** Asks the signer where it wants to be reached, and goes there. Resolves with whether that changed; never fails. */
export async function switchRelays(client: Nip46Client): Promise<boolean> {
  let answer: unknown;
  try {
    answer = JSON.parse(await client.request('switch_relays', []));
  } catch {
    return false; // many signers know no such question, and stay where they are
  }
  const relays = readRelays(answer);
  if (!relays || isSameSet(relays, client.relays)) return false;
  client.moveTo(relays);
  return true;
}

/** One entry that is no relay, or comes twice, makes the whole list doubtful. */
function readRelays(value: unknown): readonly string[] | null {
  if (!Array.isArray(value) || value.length === 0) return null;
  const relays = new Set(value.filter((entry) => typeof entry === 'string').map((entry) => entry.trim()));
  const clean = relays.size === value.length && [...relays].every((relay) => /^wss?:\/\//.test(relay));
  return clean ? [...relays] : null;
}

const isSameSet = (some: readonly string[], others: readonly string[]) =>
  new Set(others).size === some.length && some.every((relay) => others.includes(relay));
