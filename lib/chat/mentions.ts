import { readHexKey } from '../check.ts';
import { escapePattern } from './escape-pattern.ts';

/** A person whom a message may mention. */
export type NamedMember = {
  readonly participant: string;
  readonly name: string | null;
  readonly agent?: boolean | undefined;
};

/** A piece of a text. Joined, the pieces are the whole text. */
export type MentionRun = {
  readonly text: string;
  readonly mention: boolean;
  /** This piece names the reader. */
  readonly me: boolean;
};

type Naming = { readonly mentions?: readonly string[] | undefined; readonly text: string };

/** Finds the names of members in a text. It returns them in lower case. */
type Matcher = (text: string) => readonly { readonly start: number; readonly end: number; readonly name: string }[];

export const MAX_MENTIONS = 32;
export const EVERYONE = 'everyone';

/** These words after an "@" mention everybody, never one person. */
const CALLS: readonly string[] = ['all', EVERYONE];
/** An address such as "me@all.example" mentions no one. */
const CALL_TO_ALL = '(?<![\\p{L}\\p{N}_@.+-])@(?:all|everyone)(?![\\p{L}\\p{N}_@-]|\\.[\\p{L}\\p{N}_])';

/** Each key once, without entries that name no member. */
export function normaliseMentions(entries: readonly unknown[]): readonly string[] {
  const named = entries.map((entry) => (entry === EVERYONE ? entry : readHexKey(entry)));
  return [...new Set(named.filter((entry) => entry !== null))];
}

/**
 * The members whom a message mentions: keys, and "everyone". Those whom its sender picked count, otherwise the names in its
 * text.
 */
export function mentionsOf({ mentions, text }: Naming, members: readonly NamedMember[]): readonly string[] {
  if (mentions) return mentions;
  const names = new Set(matcherFor(members)(text).map(({ name }) => name));
  if (names.size === 0) return [];
  // a member may have chosen the name "everyone"
  const isForAll = names.delete(EVERYONE);
  const agents = isForAll ? members.filter(({ agent }) => agent) : [];
  const named = members.filter(({ name }) => name && names.has(plainName(name)));
  return [
    ...new Set([...(isForAll ? [EVERYONE] : []), ...[...agents, ...named].map(({ participant }) => participant)]),
  ];
}

/** By a plain name, the person whom the writer picked for it. */
export type PickedNames = ReadonlyMap<string, string>;

/** The members whom a new message mentions. Of several people with one name, it is the one whom the writer picked. */
export function calledIn(text: string, others: readonly NamedMember[], picked: PickedNames): readonly string[] {
  const present = new Set(others.map(({ participant }) => participant));
  const meant = others.filter(({ participant, name }) => {
    const pick = picked.get(plainName(name ?? ''));
    return pick === undefined || pick === participant || !present.has(pick);
  });
  return mentionsOf({ text }, meant).slice(0, MAX_MENTIONS);
}

export function mentionsMe(message: Naming, me: string, members: readonly NamedMember[]): boolean {
  const named = mentionsOf(message, members);
  return named.includes(me) || named.includes(EVERYONE);
}

/**
 * Cuts a text at the beginning and end of names. `mine` has the reader's own names. Null when the text does not mention the
 * reader.
 */
export function splitMentions(
  text: string,
  names: readonly string[],
  mine: readonly string[] | null = null,
): readonly MentionRun[] {
  const own = new Set(mine ? [EVERYONE, ...mine.map(plainName)] : []);
  const runs: MentionRun[] = [];
  let end = 0;
  const plain = (to: number) => end < to && runs.push({ text: text.slice(end, to), mention: false, me: false });
  for (const found of createMatcher(names)(text)) {
    plain(found.start);
    runs.push({ text: text.slice(found.start, found.end), mention: true, me: own.has(found.name) });
    end = found.end;
  }
  plain(text.length);
  return runs;
}

/** Readers need the matcher for every message of a conversation. */
const matchers = new WeakMap<readonly NamedMember[], Matcher>();

function matcherFor(members: readonly NamedMember[]): Matcher {
  const matcher = matchers.get(members) ?? createMatcher(members.map(({ name }) => name ?? ''));
  matchers.set(members, matcher);
  return matcher;
}

function createMatcher(names: readonly string[]): Matcher {
  // the longest first: "Ann Lee" does not also mention Ann
  const known = [...new Set(names.map(plainName))]
    .filter((name) => name !== '' && !isCallToAll(name))
    .sort((a, b) => b.length - a.length);
  const anyName = known.map(escapePattern).join('|');
  const named = anyName && `|(?<![\\p{L}\\p{N}_])@?(${anyName})(?![\\p{L}\\p{N}_])`;
  const pattern = new RegExp(CALL_TO_ALL + named, 'giu');
  return (text) =>
    Array.from(text.matchAll(pattern), ({ 0: whole, 1: name, index }) => ({
      start: index,
      end: index + whole.length,
      name: name === undefined ? EVERYONE : plainName(name),
    }));
}

/** The form in which names are compared. */
export const plainName = (name: string): string => name.trim().toLowerCase();

/** Such a name always means everybody, so it cannot mention one person. */
export const isCallToAll = (name: string): boolean => CALLS.includes(name);
