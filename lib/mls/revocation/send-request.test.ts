/*
 * Checks what leaves the device when a revocation request is sent, and that nothing leaves it when
 * the sender is not or no longer the right person. `send` runs the real sealing with a recording
 * publisher and gives back both the failure and what was published, so each refusal is also shown
 * to have come before publishing.
 */
import { expect, test } from 'vitest';
import { conversationKey, decryptNip44 } from '../../crypto/nip44.ts';
import type { SealingSigner } from '../../gift-wrap/seal-copy.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { buildRevocationRumor, type RevocationRequest } from './request.ts';
import { ann, id, kay, lostDevice, node, repeated, signerOf, T, WEEK } from './revocation-fixture.ts';
import { type RequestPublication, sendRevocationRequest } from './send-request.ts';

const request: RevocationRequest = {
  sender: ann,
  keeper: kay,
  device: lostDevice,
  sessions: [id(42), id(41)],
  boxes: [node],
  createdAt: T,
  expiration: T + WEEK,
};
const RELAYS = ['wss://relay.example/'];

async function send(signer: SealingSigner = signerOf(1), current = () => true, relays = RELAYS) {
  const published: RequestPublication[] = [];
  const author = { signer, random: () => 0.5, current };
  const sending = sendRevocationRequest(request, author, relays, async (it) => void published.push(it));
  // A rejection becomes its message, and success becomes null.
  const failure = await sending.then(
    () => null,
    (error: Error) => error.message,
  );
  return { failure, published };
}

test('the keeper alone can read who asks, and about which device', async () => {
  const { failure, published } = await send();
  expect(failure).toBeNull();
  const { relays, event } = published[0] as RequestPublication;
  expect(relays).toEqual(RELAYS);
  expect(JSON.stringify(event)).not.toMatch(new RegExp(`${ann}|${lostDevice}`));

  // Opens both layers with Kay's secret: the wrap against its own author key, then the seal inside
  // against Ann's.
  const open = (author: string, text: string) => JSON.parse(decryptNip44(text, conversationKey(repeated(3), author)));
  const seal = open(event.pubkey, event.content);
  expect([seal.pubkey, verifyEventUncached(seal)]).toEqual([ann, true]);
  expect(open(ann, seal.content)).toEqual(buildRevocationRumor(request));
});

test('no request is published once another person has signed in, or the signer gives something else', async () => {
  const signer = signerOf(1);
  let isAnn = true;
  const leaves = (work: keyof Omit<SealingSigner, 'pubkey'>): SealingSigner => ({
    ...signer,
    // The account changes before the signer answers, so only the check made after the answer can
    // notice it.
    [work]: async (...asked: [never, never]) => {
      isAnn = false;
      return signer[work](...asked);
    },
  });
  const changed = { failure: 'The requesting account changed.', published: [] };
  for (const work of ['encrypt', 'signEvent'] as const) {
    // Without this reset the second round would fail at the sign-in check, with another message.
    isAnn = true;
    expect(await send(leaves(work), () => isAnn)).toEqual(changed);
  }
  // The public key is still Ann's, so the sign-in check passes, but the seal comes back signed by
  // key 4. On the next line but one the whole signer is another's and fails at that first check.
  const other = { ...signer, signEvent: signerOf(4).signEvent };
  expect(await send(other)).toMatchObject({ failure: expect.stringContaining('changed or refused'), published: [] });
  expect(await send(signerOf(4))).toEqual({ failure: 'Sign in as the requesting member.', published: [] });
  expect(await send(signer, () => true, [])).toMatchObject({ failure: expect.stringContaining('no DM relay list') });
});
