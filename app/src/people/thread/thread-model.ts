import type { Seconds } from '../../../../lib/flow/clock.ts';
import { dayLabel, isSameDay } from '../../../../lib/ui/dates.ts';
import type { InboxThread } from '../inbox/threads.ts';
import type { WrittenMessage } from '../write/written-message.ts';
import { type DeliveryLine, deliveryLine } from './delivery-line.ts';

/** What stands in a thread, from top to bottom. */
export type ThreadLine =
  /** Known by the message below it, since a day may come twice: what was not sent yesterday stands at the end. */
  | { readonly is: 'day'; readonly text: string; readonly before: string }
  | { readonly is: 'message'; readonly row: ThreadRow };

export type ThreadRow = {
  readonly id: string;
  readonly isMine: boolean;
  readonly text: string;
  readonly sentAt: Seconds;
  /** It belongs to the message above it. */
  readonly continues: boolean;
  /** The message below belongs to this one. */
  readonly goesOn: boolean;
  readonly delivery: DeliveryLine | null;
};

/** Messages with a longer pause between them stand apart. */
const LONGEST_PAUSE_SECONDS = 300;

/** `written` is what the person wrote here: what the thread does not have yet stands below it. */
export function threadLines(
  thread: Pick<InboxThread, 'peer' | 'messages'>,
  written: readonly WrittenMessage[],
  nowMs: number,
): readonly ThreadLine[] {
  const known = new Set(thread.messages.map(({ id }) => id));
  const own = new Map(written.map((message) => [message.id, message]));
  const said = [
    ...thread.messages.map(({ id, author, text, sentAt, sendStatus }) => ({
      id,
      text,
      sentAt,
      sendStatus,
      isMine: author !== thread.peer,
    })),
    ...written
      .filter(({ id }) => !known.has(id))
      .map(({ id, text, sentAt }) => ({ id, text, sentAt, isMine: true, sendStatus: undefined })),
  ];
  const newest = said.findLast(({ isMine }) => isMine);
  const belong = (above: (typeof said)[number] | undefined, below: (typeof said)[number] | undefined) =>
    above !== undefined &&
    below?.isMine === above.isMine &&
    Math.abs(below.sentAt - above.sentAt) < LONGEST_PAUSE_SECONDS &&
    isSameDay(new Date(above.sentAt * 1000), new Date(below.sentAt * 1000));

  let day = '';
  return said.flatMap((message, index) => {
    const { sendStatus, ...shown } = message;
    const row: ThreadRow = {
      ...shown,
      continues: belong(said[index - 1], message),
      goesOn: belong(message, said[index + 1]),
      delivery: message.isMine ? deliveryLine(own.get(message.id), sendStatus, message === newest) : null,
    };
    const line: ThreadLine = { is: 'message', row };
    const text = dayLabel(message.sentAt, nowMs);
    if (text === day) return [line];
    day = text;
    return [{ is: 'day', text, before: message.id }, line];
  });
}
