import { conversationKey, encryptNip44 } from '../../lib/crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../../lib/crypto/nostr-keys.ts';
import { type NostrEvent, signEvent, type UnsignedEvent } from '../../lib/nostr/event.ts';

export type Answer = {
  readonly secretKey: Uint8Array;
  /** In seconds. */
  readonly now: number;
  readonly status?: string;
  readonly payload?: object;
  /** Changes to the login proof before it is signed. */
  readonly proof?: Partial<UnsignedEvent>;
  /** Who signs the proof, when that is somebody else. */
  readonly provenBy?: Uint8Array;
};

/** Does what the signer web application does when the person has opened the link and decided. */
export function answerRequest(link: string, answer: Answer): NostrEvent {
  const { secretKey, now, status = 'approved', payload, proof, provenBy = secretKey } = answer;
  const asked = new URL(link).searchParams;
  const [challenge = '', origin = '', to = ''] = ['challenge', 'origin', 'sessionPubkey'].map(
    (name) => asked.get(name) ?? '',
  );
  const tags = [
    ['challenge', challenge],
    ['origin', origin],
  ];
  const authEvent = signEvent({ kind: 21236, created_at: now, tags, content: '', ...proof }, provenBy);
  const rumor = {
    pubkey: publicKeyOf(secretKey),
    kind: 29999,
    created_at: now,
    tags: [
      ['session', challenge],
      ['status', status],
    ],
    content: JSON.stringify({ type: 'obrin-auth-response', requestId: challenge, authEvent, ...payload }),
  };
  const sealedBy = (key: Uint8Array, kind: number, tags: string[][], content: object) =>
    signEvent(
      { kind, created_at: now, tags, content: encryptNip44(JSON.stringify(content), conversationKey(key, to)) },
      key,
    );
  return sealedBy(newSecretKey(), 1059, [['p', to]], sealedBy(secretKey, 13, [], rumor));
}
