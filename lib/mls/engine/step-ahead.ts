import type { ClientState, GenerationSecret, SecretTree } from 'ts-mls';
import { concatBytes, utf8 } from '../../crypto/bytes.ts';
import { hmacSha256 } from '../../crypto/hash.ts';
import { nextTask } from '../../nostr/slices.ts';

/**
 * Each member has a chain of keys, one for each message. The sender says how far along the chain the key of a message lies, and may jump
 * thousands of keys ahead. The library goes there in one piece, and sorts all keys that it has passed after each step: that takes seconds.
 */

type Retention = ClientState['clientConfig']['keyRetentionConfig'];

/** The keys that are made before the page may draw again. */
const KEYS_AT_ONCE = 256;

/** Gives the tree with this member's chain at the given key. It is left as it is when that key is near, passed, or too far ahead. */
export async function stepAhead(
  tree: SecretTree,
  { leafIndex, generation }: { readonly leafIndex: number; readonly generation: number },
  chain: 'application' | 'handshake',
  { maximumForwardRatchetSteps, retainKeysForGenerations }: Retention,
): Promise<SecretTree> {
  const node = tree[2 * leafIndex];
  const from = node?.[chain];
  const steps = generation - (from?.generation ?? 0);
  if (!node || !from || steps <= KEYS_AT_ONCE || steps > maximumForwardRatchetSteps) return tree;

  const passed = Object.entries(from.unusedGenerations).map(([at, key]) => [Number(at), key] as const);
  let { secret } = from;
  for (let at = from.generation; at < generation; at++) {
    if ((at - from.generation) % KEYS_AT_ONCE === KEYS_AT_ONCE - 1) await new Promise<void>(nextTask);
    passed.push([at, secret]);
    secret = secretAfter(secret, at);
  }
  const unusedGenerations = Object.fromEntries(passed.slice(-retainKeysForGenerations));
  const next: GenerationSecret = { secret, generation, unusedGenerations };
  return tree.with(2 * leafIndex, { ...node, [chain]: next });
}

const LABEL = utf8('MLS 1.0 secret');
const SECRET_BYTES = 32;

/** The next secret of a chain: DeriveTreeSecret of RFC 9420 (9.1), where HKDF gives one block. */
function secretAfter(secret: Uint8Array, generation: number): Uint8Array {
  const context = new Uint8Array(4);
  new DataView(context.buffer).setUint32(0, generation);
  const label = concatBytes(
    Uint8Array.of(0, SECRET_BYTES, LABEL.length),
    LABEL,
    Uint8Array.of(context.length),
    context,
  );
  return hmacSha256(secret, concatBytes(label, Uint8Array.of(1)));
}
