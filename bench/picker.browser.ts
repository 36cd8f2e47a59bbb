/*
 * Measures the first opening of the emoji picker against that of an empty popover, then the cost
 * of each search word. The popover comes first, as the baseline, and the picker works on a store
 * in memory. A search that shows no count of emoji stops the whole measure, so a broken picker
 * can't pass for a quick one.
 */
import { createChatArtPicker } from '../app/src/chat-art/chat-art-picker.ts';
import { createDeviceStore } from '../app/src/records/stores.ts';
import { systemClock } from '../lib/flow/clock.ts';
import { createMemoryStore } from '../lib/storage/memory-store.ts';

const WORDS = ['a', 'ar', 'arm', 's', 'su', 'sun', 'fac', 'heart'];

const add = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, parent: HTMLElement = document.body) =>
  parent.appendChild(document.createElement(tag));

/** Until the picture with it stands on the screen. */
async function timeToPicture(show: () => unknown): Promise<number> {
  const begin = performance.now();
  await show();
  // A frame's callback runs before that frame is painted; the timeout set in it ends the wait in a
  // later task.
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  return performance.now() - begin;
}

/** Opens an empty popover and the picker, for the first time on this page, and looks for emoji by many words. */
async function usePicker() {
  let longestBusy = 0;
  const observer = new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longestBusy = Math.max(longestBusy, duration);
  });
  const popover = add('div');
  popover.popover = 'manual';
  const form = add('form');
  const [backTo, anchor] = [add('textarea', form), add('button', form)];
  const store = createDeviceStore(createMemoryStore());
  const picker = createChatArtPicker({ store, clock: systemClock, say() {} });

  const bare = await timeToPicture(() => popover.showPopover());
  // Watching starts after the popover, so its work is left out. Browsers report only tasks of 50
  // ms or more here, so the result stays 0 if none was that long. Long tasks during the search can
  // count too.
  observer.observe({ type: 'longtask' });
  const opened = await timeToPicture(() => picker.openComposer({ anchor, form, backTo, pick() {}, add() {} }));

  const field = document.querySelector('.picker input') as HTMLInputElement;
  const keystrokes: number[] = [];
  for (const word of WORDS) {
    // Lets work left from the word before run out ahead of the clock's start.
    await new Promise((resolve) => setTimeout(resolve, 50));
    field.value = word;
    const begin = performance.now();
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    // it is drawn as soon as the event is over
    await Promise.resolve();
    keystrokes.push(performance.now() - begin);
    if (!document.querySelector('.picker .hint')?.textContent?.match(/^\d+ emoji/))
      throw new Error('Nothing was found');
  }
  return { bare, opened, longestBusy, keystrokes };
}

Object.assign(globalThis, { usePicker });
