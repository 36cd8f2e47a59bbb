import type { Seconds } from '../../../lib/flow/clock.ts';
import { NOTIFY_MODES } from '../../../lib/menu-commands.ts';
import type { PersonStore } from '../records/stores.ts';
import { accountName, muteEnd, removeMute } from './mutes.ts';

/** How much a person wants to hear of. `inherit` is no choice of its own, and never kept. */
export type NotificationLevel = (typeof NOTIFY_MODES)[number];

/** What a level was chosen for: one room, those of a project, or all that have none of their own. */
export type NotificationScope =
  { readonly kind: 'room' | 'project'; readonly id: string } | { readonly kind: 'default' };

/** `always` for a room that never notifies, null for one that is not muted. */
export type MuteState = 'always' | { readonly until: Seconds } | null;

const PREFIX = 'quendle.notification-scopes.v1.';

export const isLevel = (name: string): boolean => name.startsWith(PREFIX);

const nameOf = (account: string | null, scope: NotificationScope) =>
  PREFIX + JSON.stringify([accountName(account), scope.kind, scope.kind === 'default' ? '' : scope.id]);

export function notificationScope(
  store: PersonStore,
  account: string | null,
  scope: NotificationScope,
): NotificationLevel {
  const text = store.get(nameOf(account, scope));
  const chosen = NOTIFY_MODES.find((level) => level !== 'inherit' && level === text);
  return chosen ?? (scope.kind === 'default' ? 'all' : 'inherit');
}

export function setNotificationScope(
  store: PersonStore,
  account: string | null,
  scope: NotificationScope,
  level: NotificationLevel,
): void {
  const name = nameOf(account, scope);
  if (level !== 'inherit') store.set(name, level);
  else if (store.get(name) !== null) store.remove(name);
  // a room that is silent for good needs no end of it
  if (level === 'off' && scope.kind === 'room') removeMute(store, scope.id, account);
}

export function muteState(store: PersonStore, roomId: string, account: string | null, now: Seconds): MuteState {
  if (notificationScope(store, account, { kind: 'room', id: roomId }) === 'off') return 'always';
  const until = muteEnd(store, roomId, account, now);
  return until === null ? null : { until };
}

/** The order in which the levels of several projects count: the first that one of them has. */
const PROJECT_LEVELS = ['off', 'all', 'mentions'] as const;

/** What holds in a room now. `projects`: the keys of those that have it. */
export function effectiveLevel(
  store: PersonStore,
  roomId: string,
  account: string | null,
  now: Seconds,
  projects: readonly string[] = [],
): Exclude<NotificationLevel, 'inherit'> {
  if (muteState(store, roomId, account, now)) return 'off';
  const own = notificationScope(store, account, { kind: 'room', id: roomId });
  if (own !== 'inherit') return own;
  const chosen = projects.map((id) => notificationScope(store, account, { kind: 'project', id }));
  const ofProjects = PROJECT_LEVELS.find((level) => chosen.includes(level));
  const level = ofProjects ?? notificationScope(store, account, { kind: 'default' });
  return level === 'inherit' ? 'all' : level;
}

export const shouldNotify = (...room: Parameters<typeof effectiveLevel>): boolean => effectiveLevel(...room) !== 'off';
