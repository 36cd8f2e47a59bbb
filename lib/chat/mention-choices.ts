import { lookOf } from '../room/name-look.ts';
import { EVERYONE, isCallToAll, type NamedMember, plainName } from './mentions.ts';

/** A person whom the writer of a message can mention, or everybody. */
export type MentionChoice = {
  /** The text after the "@". */
  readonly name: string;
  /** Null for everybody. */
  readonly participant: string | null;
  readonly agent: boolean;
  /** The name is not unique: other members have the same name, or one that looks like it. */
  readonly isShared: boolean;
};

/** The name that is being written at the caret, and where its "@" stands. */
export type BegunMention = { readonly start: number; readonly query: string };

const LONGEST_QUERY = 48;
const TO_ALL = { participant: null, agent: false, isShared: false };

/** Null when no name is being written there. */
export function begunMention(beforeCaret: string): BegunMention | null {
  const start = beforeCaret.lastIndexOf('@');
  const query = beforeCaret.slice(start + 1);
  // an e-mail address has a letter before the "@"
  if (start < 0 || /[\p{L}\p{N}_]$/u.test(beforeCaret.slice(0, start))) return null;
  return query.length > LONGEST_QUERY || /^\s|[\r\n]/.test(query) ? null : { start, query };
}

/** The members who may be meant. Those whose names begin like this come first. */
export function mentionChoices(query: string, others: readonly NamedMember[]): readonly MentionChoice[] {
  const wanted = query.toLowerCase();
  const named = others.flatMap(({ participant, name, agent = false }) => {
    const plain = plainName(name ?? '');
    return !name || plain === '' || isCallToAll(plain) ? [] : [{ participant, name: name.trim(), agent }];
  });
  const bearers = new Map<string, number>();
  for (const { name } of named) bearers.set(lookOf(name).seen, (bearers.get(lookOf(name).seen) ?? 0) + 1);
  const people = named.map((person) => {
    const { text, seen, isDisguised } = lookOf(person.name);
    return { ...person, isShared: bearers.get(seen) !== 1 || isDisguised || text !== person.name };
  });
  // both words mean the same, so one is offered until the writer begins the other
  const calls = wanted !== '' && EVERYONE.startsWith(wanted) ? ['all', EVERYONE] : ['all'];
  const all = [...people, ...calls.map((name) => ({ ...TO_ALL, name }))];
  const holds = (begins: boolean) =>
    all.filter(({ name }) => {
      const at = name.toLowerCase().indexOf(wanted);
      return begins ? at === 0 : at > 0;
    });
  return [...holds(true), ...holds(false)];
}
