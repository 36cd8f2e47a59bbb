/*
 * Sends one event through `publishToPublicRelays` to pools that answer from a script, and checks
 * who was tried, with which key, and what is reported. The helper `publish` starts the delivery at
 * once and hands out the lists that it fills, so they are complete only when `delivery` has
 * settled.
 */
import { expect, test } from 'vitest';
import { signEvent } from '../../../lib/nostr/event.ts';
import type { RelayAuthenticationEntry } from '../../../lib/nostr/relay-identities.ts';
import { publishToPublicRelays } from './public-publish.ts';

const [A, B] = ['wss://a.example/', 'wss://b.example/'];
const event = signEvent({ kind: 1059, created_at: 1_700_000_000, tags: [], content: '' }, new Uint8Array(32).fill(1));

/** Each relay answers one attempt after the other with a refusal, or with null when it takes the message. */
function publish(answers: Record<string, (string | null)[]>) {
  const attempts: [url: string, authentication: readonly RelayAuthenticationEntry[] | undefined][] = [];
  const accepted: string[] = [];
  // `open` counts the pools that are not closed yet, and `current` is what `isCurrent` tells until
  // a scripted `cancel` turns it off.
  let [open, current] = [0, true];
  const delivery = publishToPublicRelays({
    event,
    relays: [A, B, A],
    isCurrent: () => current,
    onAccepted: (url) => accepted.push(url),
    openPool(url) {
      open += 1;
      return {
        async publishGuarded(_event, _isCurrent, options) {
          attempts.push([url, options?.authentication]);
          const refusal = answers[url]?.shift();
          // `cancel` does not throw: the relay takes the message, but by then it may no longer go
          // out. A relay asked more often than its script has answers throws too, since undefined
          // is not null.
          if (refusal === 'cancel') current = false;
          else if (refusal !== null) throw new Error(refusal);
        },
        close: () => {
          open -= 1;
        },
      };
    },
  });
  return { delivery, attempts, accepted, stillOpen: () => open };
}

test('a relay that refuses for good is left alone, and the other is enough', async () => {
  // The relay's word `blocked:` stands in the middle of a longer sentence and must still be
  // recognised as final.
  const refusal = `every relay rejected the event (${B}: blocked: not from here)`;
  const { delivery, attempts, accepted, stillOpen } = publish({ [A]: [null], [B]: [refusal] });
  expect(await delivery).toEqual({ accepted: [A], unaccepted: [{ url: B, reason: refusal }] });
  // A is named twice among the relays but tried once, and B gets no second attempt.
  expect(attempts.map(([url]) => url)).toEqual([A, B]);
  expect(accepted).toEqual([A]);
  expect(stillOpen()).toBe(0);
});

test('a relay that wants to know who writes gets a key without an owner, a new one each time', async () => {
  const wants = 'auth-required: who is it?';
  const { delivery, attempts } = publish({ [A]: [wants, null], [B]: [wants, 'restricted: not you'] });
  expect(await delivery).toEqual({ accepted: [A], unaccepted: [{ url: B, reason: 'restricted: not you' }] });
  // First attempts carry no authentication and drop out here, which leaves the second attempt at
  // each relay.
  const entries = attempts.flatMap(([, authentication]) => authentication ?? []);
  expect(entries.map(({ url }) => url)).toEqual([A, B]);
  // Three different keys: the event's own, the one for A and the one for B.
  expect(new Set([event.pubkey, ...entries.map(({ identity }) => identity?.pubkey)]).size).toBe(3);
  // the keys are gone with their attempts
  const template = { kind: 22242, created_at: 1_700_000_000, tags: [], content: '' };
  for (const { identity } of entries) await expect(identity?.signEvent(template)).rejects.toThrow();
});

test('it fails when no relay took the message, with the reason of each', async () => {
  // `pow:` is final, so A is asked once. `gone` is not, so B is asked again, and the reason of the
  // second attempt is the one reported.
  const { delivery } = publish({ [A]: ['pow: more work'], [B]: ['gone', 'still gone'] });
  await expect(delivery).rejects.toThrow(
    `No inbox relay accepted the message (${A}: pow: more work; ${B}: still gone)`,
  );
});

test('a message that may no longer go out counts as cancelled, even if a relay took it', async () => {
  // A is tried first and turns `current` off before B's turn comes, so B ends as cancelled without
  // a pool and its script stays unused.
  const { delivery, accepted } = publish({ [A]: ['cancel'], [B]: ['gone', null] });
  await expect(delivery).rejects.toThrow('Public message cancelled.');
  expect(accepted).toEqual([]);
});
