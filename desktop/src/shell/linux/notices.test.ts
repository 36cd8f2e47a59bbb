import { afterEach, expect, test, vi } from 'vitest';
import { startNoticeService } from '../../../../testing/notice-service.ts';
import { createNotices } from './notices.ts';

afterEach(() => vi.unstubAllEnvs());

test('a notice says what the program wants to say and no more, hears of a press, and can be taken back', async () => {
  const { address, shown, press } = await startNoticeService();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
  const heard: string[] = [];
  const show = createNotices('/icon.png');
  const takeBack = await show({ title: 'Choir', body: 'Ben: <b>2 & 3', silent: true }, (event) => heard.push(event));
  expect(shown).toEqual([['Choir', 'Ben: &lt;b&gt;2 &amp; 3']]);
  press(1);
  await expect.poll(() => heard).toEqual(['show', 'click']);
  takeBack?.();
  await expect.poll(() => heard).toEqual(['show', 'click', 'close']);
});

test('where no program of the system shows notices, or none any more, the engine is left to do it', async () => {
  const notice = { title: 'Choir', body: 'Hello', silent: true };
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/dev/null');
  expect(await createNotices('/icon.png')(notice, () => {})).toBeNull();

  const { address, shown, stop } = await startNoticeService();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
  const show = createNotices('/icon.png');
  expect(await show(notice, () => {})).not.toBeNull();
  await stop();
  expect([await show(notice, () => {}), shown.length]).toEqual([null, 1]);
});
