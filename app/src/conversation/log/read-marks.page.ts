import { expect, test, vi } from 'vitest';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { followAttendance } from '../../open/attendance.ts';
import { type LateMessage, lateMessage } from '../../records/late-messages.ts';
import { noteWhatIsRead } from './read-marks.ts';

type Read = Pick<ChatMessage, 'id' | 'sentAt'>;

/** A conversation on screen, whose end is in sight. */
function openChat(messages: readonly Read[] = []) {
  document.body.innerHTML = '<div id="viewport" style="height: 100px; overflow: auto"><div id="log"></div></div>';
  const [viewport, log] = ['viewport', 'log'].map((id) => document.getElementById(id) as HTMLElement);
  if (!viewport || !log) throw new Error('the page is missing');
  const clock = createFakeClock();
  const onRead = vi.fn();
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  let changed = () => {};
  const chat = {
    messages: () => messages as ChatMessage[],
    onChange(listener: (all: readonly ChatMessage[]) => void) {
      changed = () => listener(chat.messages());
      return () => {
        changed = () => {};
      };
    },
  };
  const attendance = followAttendance(window, clock);
  let late: readonly LateMessage[] = [];
  const onSeen = vi.fn((seen: readonly LateMessage[]) => {
    late = late.filter((each) => !seen.includes(each));
  });
  const end = noteWhatIsRead(chat, { viewport, clock, attendance, onRead, late: () => late, onSeen });
  const arrive = async (pauseMs: number, ...more: readonly Read[]) => {
    messages = [...messages, ...more];
    changed();
    await clock.pass(pauseMs);
  };
  const comesLate = (message: Read) => {
    late = [...late, lateMessage(message)];
    return arrive(1000);
  };
  return { viewport, log, clock, onRead, onSeen, hasFocus, end, arrive, comesLate };
}

test('only messages in sight of a person who looks count as read', async () => {
  const { viewport, log, clock, onRead, hasFocus, end, arrive } = openChat();
  await clock.pass(1000);
  expect(onRead).not.toHaveBeenCalled();

  await arrive(1000, { id: 'a', sentAt: 5 }, { id: 'b', sentAt: 7 }, { id: 'c', sentAt: 7 });
  expect(onRead.mock.calls).toEqual([[7, ['b', 'c']]]);

  log.style.height = '500px';
  await arrive(1000, { id: 'd', sentAt: 8 });
  viewport.scrollTop = 400;
  hasFocus.mockReturnValue(false);
  await arrive(1000, { id: 'e', sentAt: 9 });
  expect(onRead).toHaveBeenCalledOnce();
  hasFocus.mockReturnValue(true);
  window.dispatchEvent(new Event('focus'));
  await clock.pass(1000);
  expect(onRead).toHaveBeenLastCalledWith(9, ['e']);

  // whoever has left the window open does not read
  await clock.pass(300_000);
  await arrive(1000, { id: 'f', sentAt: 10 });
  expect(onRead).toHaveBeenCalledTimes(2);
  viewport.dispatchEvent(new Event('pointermove'));
  await clock.pass(1000);
  expect(onRead).toHaveBeenLastCalledWith(10, ['f']);

  end();
  await arrive(1000, { id: 'g', sentAt: 11 });
  expect(onRead).toHaveBeenCalledTimes(3);
});

test('a message that came late is read when its row is in sight, wherever that stands', async () => {
  const { viewport, log, clock, onSeen, hasFocus, comesLate } = openChat();
  log.innerHTML = ['old', 'new'].map((id) => `<p data-key="ann:${id}" data-at="5" style="height: 300px"></p>`).join('');
  viewport.scrollTop = 500;
  await comesLate({ id: 'old', sentAt: 5 });
  expect(onSeen).not.toHaveBeenCalled();
  hasFocus.mockReturnValue(false);
  viewport.scrollTop = 0;
  await clock.pass(1000);
  expect(onSeen).not.toHaveBeenCalled();
  hasFocus.mockReturnValue(true);
  window.dispatchEvent(new Event('focus'));
  await clock.pass(1000);
  expect(onSeen.mock.calls).toEqual([[[expect.objectContaining({ id: 'old' })]]]);
});

test('what pours in is not read before there is a pause, or for too long', async () => {
  const { clock, onRead, arrive } = openChat();
  const pour = async (from: number, to: number) => {
    for (let at = from; at < to; at++) await arrive(400, { id: `${at}`, sentAt: at });
  };
  await pour(0, 4);
  expect(onRead).not.toHaveBeenCalled();
  await clock.pass(500);
  expect(onRead).toHaveBeenCalledExactlyOnceWith(3, ['3']);
  await pour(4, 10);
  expect(onRead).toHaveBeenCalledTimes(2);
});

test('a conversation of years can be read as well', async () => {
  const { clock, onRead } = openChat(
    Array.from({ length: 200_000 }, (_, index) => ({ id: `${index}`, sentAt: index })),
  );
  await clock.pass(1000);
  expect(onRead).toHaveBeenCalledExactlyOnceWith(199_999, ['199999']);
});
