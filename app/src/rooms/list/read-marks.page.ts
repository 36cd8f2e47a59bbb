import { expect, test, vi } from 'vitest';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { noteWhatIsRead } from './read-marks.ts';

test('only what stands in sight of somebody who looks is read', async () => {
  document.body.innerHTML = '<div id="viewport" style="height: 100px; overflow: auto"><div id="log"></div></div>';
  const [viewport, log] = ['viewport', 'log'].map((id) => document.getElementById(id) as HTMLElement);
  if (!viewport || !log) throw new Error('the page is missing');
  const clock = createFakeClock();
  const onRead = vi.fn();
  let messages: Pick<ChatMessage, 'id' | 'sentAt'>[] = [];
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
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  const end = noteWhatIsRead(chat, { viewport, clock, onRead });
  await clock.pass(1000);
  expect(onRead).not.toHaveBeenCalled();

  const arrive = async (...more: typeof messages) => {
    messages = [...messages, ...more];
    changed();
    await clock.pass(1000);
  };
  await arrive({ id: 'a', sentAt: 5 }, { id: 'b', sentAt: 7 }, { id: 'c', sentAt: 7 });
  expect(onRead.mock.calls).toEqual([[7, ['b', 'c']]]);

  log.style.height = '500px';
  await arrive({ id: 'd', sentAt: 8 });
  viewport.scrollTop = 400;
  hasFocus.mockReturnValue(false);
  await arrive({ id: 'e', sentAt: 9 });
  expect(onRead).toHaveBeenCalledOnce();
  hasFocus.mockReturnValue(true);
  window.dispatchEvent(new Event('focus'));
  await clock.pass(1000);
  expect(onRead).toHaveBeenLastCalledWith(9, ['e']);

  end();
  await arrive({ id: 'f', sentAt: 10 });
  expect(onRead).toHaveBeenCalledTimes(2);
});
