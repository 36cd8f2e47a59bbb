import { type SealingSigner, SignerAnswerError, sealCopy } from '../../gift-wrap/seal-copy.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { ensure } from './ensure.ts';
import { buildRevocationRumor, type RevocationRequest } from './request.ts';

/** The person who asks, as long as `current` holds. */
export type RequestAuthor = {
  readonly signer: SealingSigner;
  readonly random: () => number;
  current(): boolean;
};

export type RequestPublication = {
  /** The relays on which the keeper reads private messages. */
  readonly relays: readonly string[];
  readonly event: NostrEvent;
  /** The relays need not know who asks. */
  readonly authenticate: false;
};

const LONGEST_SEAL = 24_000;
const CHANGED = 'The requesting account changed.';

/** Seals the request for its keeper. A reader of the wrap learns neither who asks, nor about which device. */
export async function wrapRevocationRequest(
  request: RevocationRequest,
  { signer, random, current }: RequestAuthor,
): Promise<NostrEvent> {
  const rumor = buildRevocationRumor(request);
  ensure(signer.pubkey === request.sender && current(), 'Sign in as the requesting member.');
  const asked: SealingSigner = {
    pubkey: signer.pubkey,
    async encrypt(reader, text) {
      const content = await signer.encrypt(reader, text);
      ensure(current(), CHANGED);
      ensure(content.length <= LONGEST_SEAL, 'The QMLS revocation seal is too large.');
      return content;
    },
    async signEvent(event) {
      const seal = await signer.signEvent(event);
      ensure(current(), CHANGED);
      return seal;
    },
  };
  try {
    return await sealCopy(rumor, request.keeper, { signer: asked, now: request.createdAt, random });
  } catch (cause) {
    if (!(cause instanceof SignerAnswerError)) throw cause;
    throw new Error('The signer changed or refused the QMLS revocation seal.', { cause });
  }
}

/** Sends a request over the keeper's relays. What was sent stays sent, also when the call fails after it. */
export async function sendRevocationRequest(
  request: RevocationRequest,
  author: RequestAuthor,
  relays: readonly string[],
  publish: (publication: RequestPublication) => Promise<void>,
): Promise<RequestPublication> {
  ensure(relays.length > 0, 'The keeper has no DM relay list. No revocation request was sent.');
  const event = await wrapRevocationRequest(request, author);
  const publication: RequestPublication = { relays, event, authenticate: false };
  await publish(publication);
  ensure(author.current(), CHANGED);
  return publication;
}
