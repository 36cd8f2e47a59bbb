import { isSameDay } from '../../../../lib/ui/dates.ts';
import { formatDueDate, localDateText } from '../../words/dates.ts';

/** When something was said or done on a card, as short as can be. Both in milliseconds. */
export function entryTimeWords(time: number, nowMs: number): string {
  const [then, now] = [new Date(time), new Date(nowMs)];
  if (Number.isNaN(then.getTime())) return 'Unknown time';
  const clock = [then.getHours(), then.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
  if (isSameDay(then, now)) return clock;
  if (isSameDay(then, new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1))) return `Yesterday ${clock}`;
  const day = formatDueDate(localDateText(then), { day: 'numeric', month: 'short' }) ?? '';
  return then.getFullYear() === now.getFullYear() ? day : `${day} ${then.getFullYear()}`;
}
