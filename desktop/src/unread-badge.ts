/** The number of unread messages on the program's icon. */
export interface UnreadBadge {
  /** Shows the count. With 0, all notifications close as well. A value that is no count changes nothing. */
  set(count: unknown): void;
  /** Some systems forget the number, or only show it once the program was seen: call it when a window or notice shows. */
  refresh(): void;
}

export type UnreadBadgeNeeds = {
  badge(count: number): void;
  readonly notices: { clear(): void };
};

const HIGHEST = 1_000_000;

export function createUnreadBadge({ badge, notices }: UnreadBadgeNeeds): UnreadBadge {
  let unread = 0;
  const refresh = () => badge(unread);
  return {
    set(count) {
      if (!Number.isInteger(count) || (count as number) < 0 || (count as number) > HIGHEST) return;
      unread = count as number;
      refresh();
      if (unread === 0) notices.clear();
    },
    refresh,
  };
}
