import { expect, onTestFinished, test, vi } from 'vitest';
import type { QuendleDesktop } from '../../../../../lib/desktop-bridge.ts';
import { systemClock } from '../../../../../lib/flow/clock.ts';
import { createLife } from '../../../../../lib/flow/life.ts';
import { fakeDesktop, NO_MARKS, watchWindows } from './screen-fixture.ts';
import { shareItems } from './share-items.ts';
import { offerShareProtection } from './share-protection.ts';

type Offers = Pick<QuendleDesktop, 'supportsShareArea' | 'supportsRedaction'>;

function open(offers: Offers | null) {
  const life = createLife();
  onTestFinished(life.close);
  const fake = fakeDesktop();
  const desktop = offers ? ({ ...fake.bridge, ...offers } as QuendleDesktop) : undefined;
  const needs = { page: window, clock: systemClock, desktop, onChange() {}, failed() {} };
  const call = {
    protection: offerShareProtection(life, needs),
    toggleScreenShare: vi.fn(),
    share: { tracks: [], isOn: false, isMirror: false, stop() {} },
  };
  const failed = vi.fn();
  const items = () => shareItems({ call, marks: NO_MARKS, failed });
  const press = (name: string) => {
    const item = items().find(({ label }) => label === name);
    if (item && 'run' in item) item.run();
  };
  return { ...fake, call, failed, press, labels: () => items().map(({ label }) => label) };
}

test('the menu offers what this computer can do, and nothing where it can do none of it', () => {
  const none = open({ supportsShareArea: false, supportsRedaction: false });
  expect([none.call.protection, none.labels()]).toEqual([null, []]);
  expect(open({ supportsShareArea: true, supportsRedaction: false }).labels()).toEqual(['Share an area']);
  expect(open(null).labels()).toEqual(['Share an area', 'Share with redaction']);
  const { MediaStreamTrackGenerator: before } = globalThis as Record<string, unknown>;
  Reflect.deleteProperty(globalThis, 'MediaStreamTrackGenerator');
  onTestFinished(() => void Object.assign(globalThis, { MediaStreamTrackGenerator: before }));
  expect(open(null).labels()).toEqual([]);
});

test('a person hides a part of their screen, shows it again, and hides all that they share', async () => {
  const windows = watchWindows(() => Promise.reject());
  const { call, press, labels, acts, change } = open({ supportsShareArea: true, supportsRedaction: true });
  expect(labels()).toEqual(['Share an area', 'Hide part of the screen']);
  press('Hide part of the screen');
  await expect.poll(() => windows.length).toBe(1);
  const id = windows[0]?.location.hash.replace('#quendle-redaction-box-', '') ?? '';
  const bounds = { x: 0, y: 0, width: 9, height: 9 };
  change({ boxes: [{ id, on: true, bounds }] });
  expect(labels()).toEqual(['Share an area', 'Hide another part', 'Redaction on']);

  const find = (selector: string) => windows[0]?.document.querySelector<HTMLElement>(selector);
  find('[data-corner="se"]')?.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowUp', bubbles: true }));
  find('button:not(.grip)')?.click();
  press('Redaction on');
  expect(acts).toEqual([
    [id, 'nudge', { dx: 0, dy: -10, corner: 'se' }],
    [id, 'toggle'],
    [null, 'all', false],
  ]);
  change({ boxes: [{ id, on: false, bounds }] });
  expect(find('.frame-label')?.textContent).toBe('⠿ Shown');

  call.share.isOn = true;
  expect(labels()).toEqual(['Hide another part', 'Redaction off', 'Hide my share']);
  press('Hide my share');
  expect(labels().at(-1)).toBe('Show my share');
});
