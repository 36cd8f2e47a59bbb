import type { LockNews } from '../../../../lib/session/lock-news.ts';
import type { PersonLabel } from '../log/person-label.ts';

const AWAY = 'This device was away while the room lock changed, so messages sent in that time cannot be read here.';
/** Why this device cannot change the room's lock now. */
export const KEY_MISSING = 'This device still lacks the room’s new key. Try again once a member who has it is here.';
const FOR_GOOD = 'Nothing from here on reaches who was removed; what they already read stays theirs.';

/** What people read of the room's lock in the conversation. */
export function lockLines(news: LockNews, label: PersonLabel): readonly string[] {
  if (news.is === 'gap') return [AWAY];
  const { epoch, removed, by } = news;
  const who = by === undefined ? '' : ` by ${label(by)}`;
  const moved = `The room moved to epoch ${epoch}.`;
  return [
    ...removed.map((person) => `${label(person)} was removed${who}.`),
    removed.length > 0 ? `${moved} ${FOR_GOOD}` : moved,
  ];
}

/** Null for a room that has its first key still. */
export function lockStateLine(epoch: number): string | null {
  if (epoch === 0) return null;
  const times = epoch === 1 ? 'once' : `${epoch} times`;
  return `The room lock has changed ${times}. Removed members cannot read new messages.`;
}
