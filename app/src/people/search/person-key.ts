import { decode } from 'nostr-tools/nip19';
import { isHexKey, readHexKey } from '../../../../lib/check.ts';

/** The text before a key, when people copy it from lists and from other programs. */
const BEFORE_KEY = /^(-\s*)?(nostr:)?/i;
const LOOKS_LIKE_KEY = /^(npub|nprofile)1/i;

const withoutBeginning = (text: string) => text.trim().replace(BEFORE_KEY, '');

/** Whether the person has begun to type a key, or has copied only a part of it. */
export const looksLikeKey = (text: string): boolean => LOOKS_LIKE_KEY.test(withoutBeginning(text));

/** The person whose key was typed: in hex, or as npub or nprofile. Null for anything else. */
export function parsePersonKey(text: string): string | null {
  const key = withoutBeginning(text);
  if (!LOOKS_LIKE_KEY.test(key)) return readHexKey(key);
  try {
    const { type, data } = decode(key.toLowerCase());
    const pubkey = type === 'npub' ? data : type === 'nprofile' ? data.pubkey : null;
    return isHexKey(pubkey) ? pubkey : null;
  } catch {
    return null;
  }
}

const SHORTEST_SEARCH = 2;
const LONGEST_SEARCH = 120;
const SECRETS_AND_LINKS = /nsec1|ncryptsec1|bunker:|nostrconnect:|:\/\//i;

/** What of a typed text may be asked of a search relay. Null for what is too short, and for secrets, links and damaged keys. */
export function peopleSearchText(text: string): string | null {
  const words = text.replace(/\s+/gu, ' ').trim();
  if (words.length < SHORTEST_SEARCH || words.length > LONGEST_SEARCH || SECRETS_AND_LINKS.test(words)) return null;
  return looksLikeKey(words) && !parsePersonKey(words) ? null : words;
}
