import { encryptNip44, openNip44Object } from '../../../lib/crypto/nip44.ts';
import { type NostrEvent, signEvent, type UnsignedEvent } from '../../../lib/nostr/event.ts';

/** Everything between a program and a remote signer travels in events of this kind, which relays hand on and forget. */
export const NIP46_KIND = 24133;

/** The name of a failure whose message is the signer's own. */
export const SIGNER_REFUSAL = 'SignerRefusal';

export type SignerRequest = { readonly id: string; readonly method: string; readonly params: readonly unknown[] };

export type SignerAnswer = { readonly id: string; readonly result?: string; readonly error?: string };

/** The two ends of a conversation as one of them has it. The key is the same in both directions. */
export type SignerKeys = {
  readonly secretKey: Uint8Array;
  readonly peer: string;
  readonly conversationKey: Uint8Array;
};

/** Only tests hand in a nonce. */
export function sealMessage(
  message: SignerRequest | SignerAnswer,
  { secretKey, peer, conversationKey }: SignerKeys,
  createdAt: number,
  nonce?: Uint8Array,
): NostrEvent {
  const content = encryptNip44(JSON.stringify(message), conversationKey, nonce);
  const event: UnsignedEvent = { kind: NIP46_KIND, created_at: createdAt, tags: [['p', peer]], content };
  return signEvent(event, secretKey);
}

/** Null for everything that is no answer. */
export function openAnswer(content: string, conversationKey: Uint8Array): SignerAnswer | null {
  const message = openNip44Object(content, conversationKey);
  if (!message || typeof message.id !== 'string') return null;
  const { id, result, error } = message;
  return { id, ...(isText(result) && { result }), ...(isText(error) && { error }) };
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
