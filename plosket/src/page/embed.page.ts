import { describe, expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { SEARCH_EVENT } from '../board/search-event.ts';
import type { PageHolds } from '../boards/page-holds.ts';
import { createBoardsFrame } from './embed.ts';

function createFrame() {
  const clock = createFakeClock();
  const root = document.body.appendChild(document.createElement('main'));
  let holds: PageHolds = {};
  let settle = () => {};
  const settled = () => new Promise<void>((resolve) => (settle = resolve));
  const openInvitation = vi.fn();
  const run = vi.fn(async () => ({ holds: () => holds, settled, openInvitation }));
  const frame = createBoardsFrame(root, clock, run);
  return {
    frame,
    clock,
    root,
    run,
    openInvitation,
    hold(next: PageHolds) {
      holds = next;
    },
    settle: () => settle(),
  };
}

test('a window is started once, and says why it could not open', async () => {
  const { frame, run } = createFrame();
  expect(frame.hasPendingEdits()).toBe(false);
  await frame.start();
  await expect(frame.start()).rejects.toThrow('This board window is already connected');
  expect(run).toHaveBeenCalledOnce();

  const other = createFrame();
  other.run.mockRejectedValue(new Error('Close Plosket in your other tabs to finish updating'));
  await expect(other.frame.start()).rejects.toThrow('Close Plosket');
  expect(other.root.querySelector('[role="alert"]')?.textContent).toContain('Close Plosket');
});

test('the boards move to another window once everything is saved, and not while text would be lost', async () => {
  const { frame, clock, hold, settle } = createFrame();
  await frame.start();
  // the name that is being written begins to be stored once its field is left
  hold({ drafts: true });
  expect(frame.hasPendingEdits()).toBe(true);
  const moving = frame.prepareMove();
  await clock.pass(500);
  hold({});
  settle();
  await moving;

  hold({ drafts: true });
  const refused = expect(frame.prepareMove()).rejects.toThrow('Finish or save the open board edit');
  await clock.pass(2_000);
  await refused;

  // any window goes on with another key for the board, but one has to be there
  hold({ keeperChange: true });
  expect([frame.hasPendingEdits(), frame.asksBeforeClosing()]).toEqual([false, true]);
});

describe('a link that the person opens while the page is still loading', () => {
  test('is shown once the page has begun', async () => {
    const { frame, run, openInvitation, clock, settle } = createFrame();
    const loaded = Promise.withResolvers<void>();
    const begin = run.getMockImplementation() as () => ReturnType<typeof run>;
    run.mockImplementation(() => loaded.promise.then(begin));
    const early = frame.openInvitation('before the start');
    const started = frame.start();
    await clock.pass(20_000);
    expect(openInvitation).not.toHaveBeenCalled();
    loaded.resolve();
    await started;
    await clock.pass(0);
    settle();
    await early;
    expect(openInvitation).toHaveBeenCalledExactlyOnceWith('before the start');
  });

  test('is refused with a sentence when the page fails, or never begins', async () => {
    const failing = createFrame();
    failing.run.mockRejectedValue(new Error('Close Plosket in your other tabs to finish updating'));
    const refused = expect(failing.frame.openInvitation('link')).rejects.toThrow('Close Plosket');
    await expect(failing.frame.start()).rejects.toThrow('Close Plosket');
    await refused;

    const hanging = createFrame();
    hanging.run.mockReturnValue(new Promise(() => {}));
    void hanging.frame.start();
    const late = expect(hanging.frame.openInvitation('link')).rejects.toThrow('Reopen Boards to try again');
    await hanging.clock.pass(60_000);
    await late;
    expect(hanging.openInvitation).not.toHaveBeenCalled();
  });
});

test('the chat page opens the search of the board on screen', () => {
  const { frame } = createFrame();
  expect(frame.search()).toBe(false);
  const search = vi.fn((event: Event) => event.preventDefault());
  document.addEventListener(SEARCH_EVENT, search, { once: true });
  expect(frame.search()).toBe(true);
});
