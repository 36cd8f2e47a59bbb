/*
 * Checks how typed text becomes a key or a search, and what comes back from asking relays. The two
 * tables cover parsePersonKey and peopleSearchText, which need no relay. The other tests run
 * searchNostrProfiles against a scripted pool: each relay gives a prepared answer or silence,
 * while the helper records which filters were asked and whether the pool is still open.
 */
import { nprofileEncode, npubEncode, nsecEncode } from 'nostr-tools/nip19';
import { describe, expect, it, test } from 'vitest';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { type Filter, type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { parsePersonKey, peopleSearchText } from './person-key.ts';
import { type SearchNeeds, searchNostrProfiles } from './search-profiles.ts';

const NOW = 1_767_225_600;
const secret = (digit: number) => new Uint8Array(32).fill(digit);
const ANN = publicKeyOf(secret(1));
const npub = npubEncode(ANN);
/**
 * The last character is swapped for another letter that bech32 allows, so the text still looks
 * like an npub and fails only at its checksum.
 */
const damaged = `${npub.slice(0, -1)}${npub.endsWith('q') ? 'p' : 'q'}`;

test.each([
  ['hex', ANN.toUpperCase(), ANN],
  ['an npub, as copied from a list', `- nostr:${npub}`, ANN],
  ['an npub in capitals', ` ${npub.toUpperCase()} `, ANN],
  ['an nprofile', nprofileEncode({ pubkey: ANN, relays: ['wss://a.example'] }), ANN],
  ['a damaged npub', damaged, null],
  ['a secret key', nsecEncode(secret(1)), null],
  ['a name', 'Ann', null],
])('whose key was typed: %s', (_name, text, pubkey) => expect(parsePersonKey(text)).toBe(pubkey));

// Null means that nothing may be sent. A secret key blocks the text even in the middle of a
// sentence, and so does a key that was mistyped. A single letter is too short, and 121 are too
// many.
test.each([
  ['  Ann \n  Lee ', 'Ann Lee'],
  [npub, npub],
  ['a', null],
  ['a'.repeat(121), null],
  [damaged, null],
  [`my key is ${nsecEncode(secret(1))}`, null],
  ['Bunker://ab', null],
])('what a search relay may hear of %j', (text, asked) => expect(peopleSearchText(text)).toBe(asked));

/**
 * The digit picks the signing key, so two profiles with the same digit are an older and a newer
 * one of the same person.
 */
const profile = (digit: number, said: object, at = NOW) =>
  signEvent({ kind: 0, created_at: at, tags: [], content: JSON.stringify(said) }, secret(digit));

/** Relays that give these answers, in turn; null is silence. */
function search(
  text: string,
  answers: readonly (readonly NostrEvent[] | null)[],
  signal = new AbortController().signal,
) {
  const asked: Filter[] = [];
  const left = [...answers];
  let isOpen = false;
  const openPool: SearchNeeds['openPool'] = () => {
    isOpen = true;
    return {
      async query(_url, filters) {
        asked.push(...filters);
        const events = left.shift();
        // An empty list is truthy and counts as a complete answer. Null, or a script that has run
        // out, gives no events and complete: false.
        return { events: events ?? [], complete: !!events };
      },
      close() {
        isOpen = false;
      },
    };
  };
  const relays = answers.map((_, index) => `wss://r${index}.example/`);
  const found = searchNostrProfiles(text, { relays, openPool, now: NOW, signal });
  // A function, since a plain boolean would keep the value it had before the search ended.
  return { found, asked, isOpen: () => isOpen };
}

describe('a search for people whom the person does not know', () => {
  it('finds them by any of their names, the exact one first, each as they call themselves now', async () => {
    const before = profile(1, { name: 'ann of before' }, NOW - 1);
    const events = [before, profile(1, { name: 'annika' }), profile(2, { display_name: 'Ann', name: 'a' })];
    // The second Ann is dated 61 seconds after NOW. Were she accepted, the result would hold two
    // people called Ann.
    const others = [profile(3, { name: 'Ben' }), profile(4, { name: 'Ann' }, NOW + 61)];
    // The content is replaced after signing, so the signature belongs to other words. This profile
    // would match if nobody checked.
    const forged = { ...profile(5, { name: 'Ben' }), content: '{"name":"Ann"}' };
    const { found, isOpen } = search('ann', [[...events, ...others, forged]]);
    expect((await found).map(({ name }) => name)).toEqual(['Ann', 'annika']);
    expect(isOpen()).toBe(false);
  });

  it('believes a relay that knows no person of that name, and asks the next when one is silent', async () => {
    const silent = search('ann', [null, [], [profile(1, { name: 'Ann' })]]);
    // Null leads on to the second relay, whose empty list ends the search. The third would have
    // had a match but is not asked, hence two filters.
    expect(await silent.found).toEqual([]);
    expect(silent.asked).toHaveLength(2);
    await expect(search('ann', [null]).found).rejects.toThrow('The search relay did not answer. Try again.');
  });

  it('gives at least the key for a key', async () => {
    const nobody = [{ pubkey: ANN, name: null, event: null }];
    expect(await search(npub, [[], null]).found).toEqual(nobody);
    expect(await search(npub, []).found).toEqual(nobody);
    // The first relay answers with the profile of another key. It must not be taken for Ann's, and
    // the second relay is still asked.
    const { found, asked } = search(npub, [[profile(2, { name: 'Ben' })], [profile(1, { name: 'Ann' })]]);
    expect(await found).toMatchObject([{ pubkey: ANN, name: 'Ann' }]);
    expect(asked[0]).toMatchObject({ authors: [ANN] });
  });
});
