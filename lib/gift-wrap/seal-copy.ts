import { wipe } from '../crypto/bytes.ts';
import { conversationKey, encryptNip44 } from '../crypto/nip44.ts';
import { newSecretKey } from '../crypto/nostr-keys.ts';
import type { Seconds } from '../flow/clock.ts';
import { eventId, type NostrEvent, signEvent, type UnsignedEvent } from '../nostr/event.ts';
import { OtherEventError, signExactly } from '../nostr/sign-exactly.ts';
import { GIFT_WRAP_KIND, RUMOR_KIND, type Rumor, SEAL_KIND } from './layers.ts';
import { isNip44Payload } from './strict-event.ts';

/** Seal and wrap are dated back by up to this time, because relays need not know when a message was sent. */
const MOST_SECONDS_BACK = 2 * 24 * 60 * 60;

export type SealingSigner = {
  readonly pubkey: string;
  encrypt(peer: string, text: string): Promise<string>;
  signEvent(event: UnsignedEvent): Promise<NostrEvent>;
};

/** The signer returned something else than it was asked for. */
export class SignerAnswerError extends Error {
  override readonly name = 'SignerAnswerError';
  readonly step: 'encrypt' | 'sign';

  constructor(step: 'encrypt' | 'sign') {
    super(`The signer did not ${step} the message as it was asked to.`);
    this.step = step;
  }
}

/** A message to one person. `replyTo` is the id of the message that it answers. */
export function ordinaryRumor(
  author: string,
  recipient: string,
  text: string,
  sentAt: Seconds,
  replyTo?: string,
): Rumor {
  const tags = [['p', recipient], ...(replyTo === undefined ? [] : [['e', replyTo]])];
  const rumor = { pubkey: author, created_at: sentAt, kind: RUMOR_KIND, tags, content: text };
  return { id: eventId(rumor), ...rumor };
}

export type Sealing = {
  readonly signer: SealingSigner;
  readonly now: Seconds;
  readonly random: () => number;
  /** The true time of the seal, for a reader who needs it. Otherwise the seal does not reveal when it was made. */
  readonly sealedAt?: Seconds;
};

/** Seals a message for one reader. The author's other devices count as one more reader. */
export async function sealCopy(rumor: Rumor, reader: string, sealing: Sealing): Promise<NostrEvent> {
  const { signer, now, random, sealedAt } = sealing;
  const someTimeBefore = () => Math.max(0, now - Math.floor(random() * MOST_SECONDS_BACK));

  const content = await signer.encrypt(reader, JSON.stringify(rumor));
  if (!isNip44Payload(content)) throw new SignerAnswerError('encrypt');
  const asked = { kind: SEAL_KIND, created_at: sealedAt ?? someTimeBefore(), tags: [], content };
  const seal = await signExactly(signer, asked, 'The signer changed the seal.').catch((error) => {
    throw error instanceof OtherEventError ? new SignerAnswerError('sign') : error;
  });

  const onceKey = newSecretKey();
  const shared = conversationKey(onceKey, reader);
  try {
    const wrapped = encryptNip44(JSON.stringify(seal), shared);
    const tags = [['p', reader]];
    return signEvent({ kind: GIFT_WRAP_KIND, created_at: someTimeBefore(), tags, content: wrapped }, onceKey);
  } finally {
    wipe(onceKey);
    wipe(shared);
  }
}
