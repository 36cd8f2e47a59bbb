/*
 * Sends a box one sealed request over a relay that demands a sign-in, and waits until the box has
 * counted it. It runs once with the relay's plain refusal and once with a word put before it,
 * because the box has to recognise both, sign in and subscribe again.
 */
import { expect, onTestFinished, test } from 'vitest';
import { conversationKey, encryptNip44 } from '../lib/crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import { nowSeconds, systemClock } from '../lib/flow/clock.ts';
import { sealCopy } from '../lib/gift-wrap/seal-copy.ts';
import { eventId, signEvent } from '../lib/nostr/event.ts';
import { startBox } from './box.ts';
import { startRelay } from './relay.ts';

test.each(['', 'ERROR: '])(
  'a box hears requests on a relay that asks for a sign-in with the words “%sauth-required”',
  async (before) => {
    const relay = await startRelay({
      auth: 'private-messages',
      answer(frame, send) {
        // Element 2 of a CLOSED frame is its reason. It is changed before `send`, so a reason that
        // starts with `auth-required` starts with `ERROR: auth-required` in the second run.
        if (frame[0] === 'CLOSED') Object.assign(frame, { 2: before + frame[2] });
        send();
      },
    });
    onTestFinished(relay.close);
    const keeperSk = newSecretKey();
    const box = await startBox(relay.url, { keeperSk });
    onTestFinished(box.close);
    const pubkey = publicKeyOf(keeperSk);
    const now = nowSeconds(systemClock);
    const content = JSON.stringify({ op: 'put', events: [] });
    const request = { pubkey, kind: 24_644, created_at: now, tags: [['p', box.node]], content };
    const signer = {
      pubkey,
      encrypt: async (reader: string, text: string) => encryptNip44(text, conversationKey(keeperSk, reader)),
      signEvent: async (event: Parameters<typeof signEvent>[0]) => signEvent(event, keeperSk),
    };
    const rumor = { id: eventId(request), ...request };
    relay.publish((await sealCopy(rumor, box.node, { signer, now, random: Math.random })) as never);
    // The count rises after both layers are opened and kind and author are checked, so 1 means
    // that the whole way worked.
    await expect.poll(() => box.requests).toBe(1);
  },
);
