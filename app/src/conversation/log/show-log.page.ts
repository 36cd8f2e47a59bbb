import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { GREY_DOT } from '../../../../lib/chat/logo-image-fixture.ts';
import { messageKey, refOf } from '../../../../lib/chat/message.ts';
import { QUICK_REACTIONS } from '../../../../lib/chat/reactions.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import '../../../../testing/page-styles.ts';
import { ANN, createSpokenConversation, MAX, said } from './log-fixture.ts';
import { type ConversationActions, createLogScreen } from './show-log.ts';

/** A conversation to read. */
const NOTHING = {
  message: null,
  reactions: { quick: () => QUICK_REACTIONS, openAll: async () => {} },
  copy() {},
  showPerson() {},
  receive: () => expect.fail('no message has a file'),
  delivery: { explain() {}, sendAgain() {} },
};

beforeEach(() => document.body.replaceChildren());

/** A conversation on screen, in a window as high as a few of its messages, of which the last `unread` are new. */
async function openLog(count: number, actions: ConversationActions = NOTHING, unread = 0) {
  const clock = createFakeClock(new Date(2026, 0, 1, 12).getTime());
  const start = nowSeconds(clock) - 1000;
  const room = createSpokenConversation(
    Array.from({ length: count }, (_, index) => said(ANN, `Message ${index}`, start + index)),
  );
  if (unread > 0) room.read(start + count - unread - 1);
  const viewport = document.createElement('div');
  viewport.tabIndex = 0;
  viewport.className = 'chat-viewport';
  viewport.style.height = '300px';
  const log = document.createElement('div');
  log.className = 'chat-log';
  const arrivals = document.createElement('p');
  const field = document.createElement('textarea');
  viewport.append(log);
  document.body.append(viewport, arrivals, field);
  const show = createLogScreen({
    viewport,
    log,
    arrivals,
    clock,
    invite: () => {},
    joinRule: () => '',
    readers: () => null,
    write: () => field.focus(),
  });
  const { jumpTo, close } = show(room, actions);
  // after the first drawing, the next one comes at once
  await clock.pass(100);
  const row = (text: string) => {
    const found = [...log.querySelectorAll('.words')].find((words) => words.textContent === text);
    if (!found) throw new Error(`The log has no message "${text}".`);
    return found;
  };
  return {
    ...room,
    clock,
    start,
    show,
    jumpTo,
    close,
    viewport,
    log,
    arrivals,
    field,
    row,
    texts: () => [...log.querySelectorAll('.words')].map((words) => words.textContent),
    /** Where a message stands in the window. */
    topOf: (text: string) => Math.round(row(text).getBoundingClientRect().top),
    fromEnd: () => viewport.scrollHeight - viewport.clientHeight - viewport.scrollTop,
  };
}

/** Scrolling is told before it. */
const nextFrame = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));

const newMessages = page.getByRole('button', { name: 'New messages' });

test('follows the newest message, and stays where the person reads further up', async () => {
  const log = await openLog(100);
  expect(log.fromEnd()).toBeLessThanOrEqual(1);
  log.arrive(said(ANN, 'followed', nowSeconds(log.clock)));
  expect(log.fromEnd()).toBeLessThanOrEqual(1);
  // as when the message box grows
  log.viewport.style.height = '200px';
  await expect.poll(log.fromEnd).toBeLessThanOrEqual(1);

  await log.clock.pass(100);
  log.viewport.scrollTop = 800;
  const top = log.topOf('Message 30');
  log.arrive(said(ANN, 'below', nowSeconds(log.clock)));
  expect(log.topOf('Message 30')).toBe(top);

  (newMessages.element() as HTMLElement).click();
  expect(log.fromEnd()).toBeLessThanOrEqual(1);
  await expect.element(newMessages).not.toBeInTheDocument();
  expect(document.activeElement).toBe(log.viewport);

  await log.clock.pass(100);
  log.viewport.scrollTop = 800;
  log.arrive(said(MAX, 'my own', nowSeconds(log.clock)));
  expect(log.fromEnd()).toBeLessThanOrEqual(1);
});

test('the end stays in sight when a photo takes the place of its button', async () => {
  const log = await openLog(100);
  const last = log.row('Message 99').closest('.msg') as HTMLElement;
  const photo = document.createElement('div');
  photo.style.height = '280px';
  const { scrollTop } = log.viewport;
  last.style.display = 'none';
  // the engine lays out the shorter log, and moves it
  expect(log.viewport.scrollTop).toBeLessThan(scrollTop);
  last.style.display = '';
  last.append(photo);
  // it may tell of this before it tells of the new size
  log.viewport.dispatchEvent(new Event('scroll'));
  await nextFrame();
  await expect.poll(log.fromEnd).toBeLessThanOrEqual(1);
  // a person who scrolls away from the photo is left there
  log.viewport.scrollTop -= 200;
  await nextFrame();
  photo.style.height = '300px';
  await nextFrame();
  expect(log.fromEnd()).toBeGreaterThan(200);
});

test('older messages come in above the one that is being read, also when they take over its name', async () => {
  const log = await openLog(100);
  log.keepOlder(Array.from({ length: 50 }, (_, index) => said(ANN, `Older ${index}`, log.start - 100 + index)));
  log.viewport.scrollTop = 0;
  await log.clock.pass(100);
  expect(log.texts()).toHaveLength(100);

  const top = log.topOf('Message 0');
  log.viewport.dispatchEvent(new WheelEvent('wheel', { deltaY: -100 }));
  await log.clock.pass(100);
  expect(log.texts().slice(0, 2)).toEqual(['Older 0', 'Older 1']);
  expect(log.topOf('Message 0')).toBe(top);
});

test('a long conversation passes by without a gap, and its end leads to the newest message', async () => {
  const log = await openLog(1000);
  const drawn = () => log.texts().map((text) => Number(text?.split(' ')[1]));
  const scrollBy = async (distance: number) => {
    const inSight = [...log.log.children].find((row) => row.getBoundingClientRect().top >= 0) as Element;
    const [top, from] = [inSight.getBoundingClientRect().top, log.viewport.scrollTop];
    log.viewport.scrollTop += distance;
    const moved = log.viewport.scrollTop - from;
    await nextFrame();
    // the engine scrolls by whole pixels
    expect(Math.abs(inSight.getBoundingClientRect().top - top + moved)).toBeLessThan(1);
    const numbers = drawn();
    expect(numbers).toEqual(numbers.map((_, index) => Number(numbers[0]) + index));
  };
  for (let step = 0; step < 200 && log.viewport.scrollTop > 0; step++) await scrollBy(-1500);
  expect(drawn()[0]).toBe(0);
  for (let step = 0; step < 10; step++) await scrollBy(1500);
  expect(drawn()).not.toContain(999);

  log.viewport.scrollTop = log.viewport.scrollHeight;
  await nextFrame();
  expect(drawn().at(-1)).toBe(999);
  expect(log.fromEnd()).toBeLessThanOrEqual(1);
});

test('one is led to a message far back, stays there while others write, and gets back', async () => {
  const log = await openLog(1000);
  const far = said(ANN, 'Far back', log.start + 100);
  log.arrive(far);
  await log.clock.pass(100);
  expect(log.texts()).not.toContain('Far back');
  log.jumpTo(messageKey(refOf(far)));
  const top = log.topOf('Far back');
  expect(top).toBeGreaterThan(0);
  expect(top).toBeLessThan(300);
  await nextFrame();
  log.arrive(said(ANN, 'below', nowSeconds(log.clock)));
  await log.clock.pass(3000);
  expect(log.topOf('Far back')).toBe(top);

  (newMessages.element() as HTMLElement).click();
  expect(log.texts().at(-1)).toBe('below');
  expect(log.fromEnd()).toBeLessThanOrEqual(1);
});

const unreadLine = () => document.querySelector('.log-line.unread');
const topOfLine = () => unreadLine()?.getBoundingClientRect().top;
const topOfLog = () => document.querySelector('.chat-viewport')?.getBoundingClientRect().top ?? Number.NaN;
/** What stands below the line. */
const firstNew = () => unreadLine()?.nextElementSibling?.querySelector('.words')?.textContent;

test('a member who comes back goes on where they stopped reading, and nothing below counts as seen', async () => {
  const log = await openLog(500);
  log.viewport.scrollTop = 4000;
  await nextFrame();
  // the program may be killed
  await log.clock.pass(1000);
  const kept = log.place?.read();
  expect(kept).not.toBeNull();
  const text = log.texts().find((each) => log.topOf(each ?? '') >= 0) ?? '';
  const top = log.topOf(text);
  log.close();
  expect(log.place?.read()).toEqual(kept);

  // what this device has kept comes in bit by bit, and relays add to it
  const [early, late] = [log.conversation.log.messages().slice(0, 20), log.conversation.log.messages().slice(20)];
  const again = createSpokenConversation(late.slice(-50));
  const { close } = log.show({ ...again, place: log.place }, NOTHING);
  await log.clock.pass(100);
  again.arrive(...early, ...late.slice(0, -50));
  await log.clock.pass(100);
  again.arrive(said(MAX, 'From my other device', log.start + 600));
  await log.clock.pass(100);
  expect(Math.abs(log.topOf(text) - top)).toBeLessThanOrEqual(1);
  await expect.element(newMessages).toBeInTheDocument();

  (newMessages.element() as HTMLElement).click();
  await log.clock.pass(100);
  close();
  expect(log.place?.read()).toBeNull();
});

test('one line shows where the new messages begin, for as long as the conversation is open', async () => {
  const log = await openLog(5, NOTHING, 3);
  expect(firstNew()).toBe('Message 2');
  log.read(nowSeconds(log.clock));
  const top = log.topOf('Message 2');
  log.arrive(said(ANN, 'Message 5', nowSeconds(log.clock) + 1));
  await log.clock.pass(40_000);
  expect([firstNew(), document.querySelectorAll('.log-line.unread').length]).toEqual(['Message 2', 1]);
  expect(log.topOf('Message 2')).toBeLessThanOrEqual(top);

  log.read(nowSeconds(log.clock));
  log.show(log, NOTHING);
  expect(log.texts()).toContain('Message 5');
  expect(unreadLine()).toBeNull();
});

test('a conversation opens where the new messages begin, also when the newest come first', async () => {
  const log = await openLog(200, NOTHING, 50);
  expect(firstNew()).toBe('Message 150');
  expect(topOfLine()).toBeCloseTo(topOfLog(), 0);

  log.arrive(...Array.from({ length: 20 }, (_, index) => said(ANN, `Late ${index}`, log.start + 149.5)));
  await log.clock.pass(100);
  expect(firstNew()).toBe('Late 0');
  expect(topOfLine()).toBeCloseTo(topOfLog(), 0);

  // whoever goes past them is not brought back
  log.viewport.scrollTop = log.viewport.scrollHeight;
  await nextFrame();
  log.arrive(said(ANN, 'followed', log.start + 500));
  await log.clock.pass(100);
  expect(log.fromEnd()).toBeLessThanOrEqual(1);
});

test('while the person looks away, the log follows only until the first new message would leave the sight', async () => {
  const log = await openLog(100);
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  log.read(nowSeconds(log.clock));
  await log.clock.pass(10_000);
  const arrive = async (count: number) => {
    for (let each = 0; each < count; each++) {
      log.arrive(said(ANN, `New ${each}`, nowSeconds(log.clock) + 1));
      await log.clock.pass(50);
    }
  };
  await arrive(2);
  expect([firstNew(), log.fromEnd() <= 1]).toEqual(['New 0', true]);
  await arrive(20);
  expect(topOfLine()).toBeCloseTo(topOfLog(), 0);
  expect(log.fromEnd()).toBeGreaterThan(100);

  hasFocus.mockReturnValue(true);
  (newMessages.element() as HTMLElement).click();
  expect(log.fromEnd()).toBeLessThanOrEqual(1);
  hasFocus.mockRestore();
});

test('what can be done with a message fits into a narrow window', async () => {
  await page.viewport(400, 600);
  const message = {
    reply: vi.fn(),
    edit: vi.fn(),
    editLatest: vi.fn(),
    retract: vi.fn(),
    react: vi.fn(),
    giveTask: null,
  };
  const log = await openLog(0, { ...NOTHING, message });
  const texts = ['I do', 'x'.repeat(150), 'Who can come an hour earlier and help to carry the tables up?', '🎉'];
  log.arrive(...[ANN, MAX].flatMap((who) => texts.map((text, at) => said(who, text, log.start + at))));
  await log.clock.pass(100);
  for (const bubble of log.log.querySelectorAll('.bubble')) {
    await userEvent.hover(bubble);
    await expect.poll(() => bubble.querySelector('.message-controls')).not.toBeNull();
    expect(log.viewport.scrollWidth).toBe(log.viewport.clientWidth);
    await userEvent.click(bubble.querySelector('.message-controls > button:last-child') as HTMLElement);
    const menu = page.getByRole('dialog').element().getBoundingClientRect();
    expect([menu.left >= 8, menu.right <= 392, menu.top >= 8, menu.bottom <= 592]).toEqual([true, true, true, true]);
    await userEvent.keyboard('{Escape}');
  }
});

test('what was selected stays selected when a message arrives', async () => {
  const log = await openLog(5);
  getSelection()?.selectAllChildren(log.row('Message 2'));
  log.arrive(said(ANN, 'another', nowSeconds(log.clock)));
  expect(log.texts()).toContain('another');
  expect(String(getSelection())).toBe('Message 2');
});

test('the first message after a pause is drawn at once, a burst together', async () => {
  const log = await openLog(0);
  await log.clock.pass(100);
  for (const text of ['one', 'two', 'three']) log.arrive(said(ANN, text, nowSeconds(log.clock)));
  expect(log.texts()).toEqual(['one']);
  await log.clock.pass(40);
  expect(log.texts()).toEqual(['one', 'two', 'three']);
});

test('reads out what others write from now on, and nothing else', async () => {
  const log = await openLog(0);
  log.arrive(said(ANN, 'long ago', log.start));
  await log.clock.pass(2000);
  expect(log.arrivals.textContent).toBe('');
  const now = nowSeconds(log.clock);
  log.arrive(said(ANN, 'hello\n\nthere', now), said(MAX, 'mine', now), said(ANN, 'again', now));
  await log.clock.pass(100);
  expect(log.arrivals.textContent).toBe('Ann: hello there; Ann: again');
});

test('a room that closes late leaves the next one on screen alone', async () => {
  const log = await openLog(3);
  const next = createSpokenConversation([said(ANN, 'in the next room', log.start)]);
  const shownNext = log.show(next, NOTHING);
  log.close();
  log.arrive(said(ANN, 'late', log.start));
  await log.clock.pass(100);
  expect(log.texts()).toEqual(['in the next room']);
  shownNext.close();
  expect(log.log.childElementCount).toBe(0);
});

test('the time of a note stands behind a name that is written from right to left', async () => {
  const log = await openLog(1);
  const text = 'Dan was removed by عائشة.';
  const notes = { ...log.notes, all: () => [{ id: 0, at: nowSeconds(log.clock), text }] };
  log.show({ ...log, notes }, NOTHING);
  await log.clock.pass(100);
  const name = document.createRange();
  const words = document.evaluate('//text()[contains(., "عائشة")]', document).iterateNext() as Text;
  name.setStart(words, text.indexOf('عائشة'));
  name.setEnd(words, text.length);
  const time = log.log.querySelector('.log-note time');
  expect(time?.getBoundingClientRect().left).toBeGreaterThanOrEqual(name.getBoundingClientRect().right);
});

test('an empty room says so only when a relay has answered', async () => {
  const log = await openLog(0);
  expect(log.log.textContent).toContain('Nothing has been said here yet');
  log.connect(false);
  expect(log.log.textContent).toContain('appears as soon as a relay answers');
});

test('a member who has invited people goes on in the message field, also when their first message takes the button away', async () => {
  const log = await openLog(0);
  const invite = page.getByRole('button', { name: 'Invite people' });
  await invite.click();
  expect(document.activeElement).toBe(log.field);
  (invite.element() as HTMLElement).focus();
  log.arrive(said(ANN, 'Hello', nowSeconds(log.clock)));
  await log.clock.pass(100);
  expect(document.activeElement).toBe(log.field);
});

test('a long message opens where it stands, and stays open', async () => {
  const log = await openLog(3);
  const lines = Array.from({ length: 40 }, (_, index) => `Line ${index}`).join('\n');
  log.arrive(said(ANN, lines, nowSeconds(log.clock)));
  await log.clock.pass(100);
  const begin = () => Math.round(log.log.querySelector('.msg:last-child')?.getBoundingClientRect().top ?? 0);
  const top = begin();
  await page.getByRole('button', { name: 'Read more' }).click();
  expect(log.texts()).toContain(lines);
  expect(begin()).toBe(top);
  log.arrive(said(ANN, 'next', nowSeconds(log.clock)));
  await log.clock.pass(100);
  expect(log.texts()).toContain(lines);
  await page.getByRole('button', { name: 'Collapse' }).click();
  expect(log.texts()).not.toContain(lines);
});

test('by the keyboard, one goes from message to message and to what can be done with one', async () => {
  const message = {
    reply: vi.fn(),
    edit: vi.fn(),
    editLatest: vi.fn(),
    retract: vi.fn(),
    react: vi.fn(),
    giveTask: null,
  };
  const log = await openLog(3, { ...NOTHING, message });
  log.viewport.focus();
  await userEvent.keyboard('{Tab}{ArrowUp}');
  await expect.element(page.getByRole('article', { name: /^Ann: Message 1, \d+:\d\d/ })).toHaveFocus();
  await expect.poll(() => document.activeElement?.querySelectorAll('button')).toHaveLength(2);
  await userEvent.keyboard('{Tab}{Tab}{Enter}');
  const panel = page.getByRole('dialog', { name: 'Message from Ann' });
  await expect.element(panel).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(panel).not.toBeInTheDocument();
  await expect.element(page.getByRole('button', { name: 'Actions for message from Ann' })).toHaveFocus();
  log.row('Message 1').closest('article')?.focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(panel).toBeVisible();
  await userEvent.keyboard('{Escape}{Tab}{Tab}');
  await expect.element(page.getByRole('button', { name: 'Actions for message from Ann' })).toHaveFocus();

  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('button', { name: 'Retract this message' })).not.toBeInTheDocument();
  await page.getByRole('button', { name: 'Reply to Ann' }).click();
  expect(message.reply).toHaveBeenCalledExactlyOnceWith(log.row('Message 1').closest('.msg')?.getAttribute('data-key'));
  await expect.element(panel).not.toBeInTheDocument();
});

test('each message has its writer’s photo, and a press on it shows more about them', async () => {
  const showPerson = vi.fn();
  const log = await openLog(2);
  log.show({ ...log, conversation: { ...log.conversation, photoOf: () => GREY_DOT } }, { ...NOTHING, showPerson });
  await expect.poll(() => log.log.querySelectorAll('.avatar-picture.loaded')).toHaveLength(1);
  await page.getByRole('button', { name: 'View details for Ann' }).click();
  expect(showPerson).toHaveBeenCalledExactlyOnceWith({ participant: ANN, name: 'Ann' });
});

test('a member who retracts a message is still among the writers afterwards', async () => {
  const message = {
    reply: vi.fn(),
    edit: vi.fn(),
    editLatest: vi.fn(),
    retract: vi.fn(),
    react: vi.fn(),
    giveTask: null,
  };
  const log = await openLog(0, { ...NOTHING, message });
  const slip = said(MAX, 'A slip', log.start);
  log.arrive(slip);
  await log.clock.pass(100);
  log.row('A slip').closest('article')?.focus();
  const actions = page.getByRole('button', { name: 'Actions for message from Max' });
  await expect.element(actions).toBeInTheDocument();
  (actions.element() as HTMLElement).focus();
  log.arrive(said(MAX, 'Retracted a message', log.start + 1, { retracts: slip.id }));
  await log.clock.pass(100);
  expect(document.activeElement?.className).toContain('retracted');
});

test('reactions stand under their message, with those who reacted', async () => {
  const log = await openLog(0);
  const question = said(ANN, 'Tea?', log.start);
  const react = (participant: string, active = true) =>
    said(participant, 'Reacted', log.start + 1, {
      reaction: { messageId: question.id, participant: ANN, emoji: '🎉', active, revision: active ? 1 : 2 },
    });
  const addressOf = (participant: string) => (participant === ANN ? '_@ann.example' : null);
  log.show({ ...log, conversation: { ...log.conversation, addressOf } }, NOTHING);
  log.arrive(question, react(ANN), react(MAX));
  await log.clock.pass(100);
  const reaction = page.getByRole('button', { name: 'Remove 🎉 reaction, 2' });
  await expect.element(reaction).toHaveAttribute('aria-disabled', 'true');
  await reaction.hover({ force: true });
  await expect.element(page.getByRole('tooltip')).toHaveTextContent(/Ann *ann\.example.*Max \(you\)/);
  log.arrive(react(MAX, false));
  await log.clock.pass(100);
  await expect.element(page.getByRole('button', { name: 'Add 🎉 reaction, 1' })).toBeVisible();
  expect(log.texts()).toEqual(['Tea?']);
});

test('a writer learns whether an agent got a message, and who came and left stands between the messages', async () => {
  const log = await openLog(0);
  const bot = { participant: 'b0'.repeat(32), name: 'Bot', agent: true, requestReceipts: true };
  const conversation = { ...log.conversation, people: () => [...log.conversation.people(), bot] };
  const now = nowSeconds(log.clock);
  const notes = { ...log.notes, all: () => [{ id: 0, at: now, text: 'Bot (agent) came in.' }] };
  log.arrive(said(MAX, 'Anybody here?', now - 5), said(MAX, 'Bot, water the plants', now + 1));
  log.show({ ...log, conversation, notes }, NOTHING);
  await expect.element(page.getByText('Waiting for Bot to receive this…')).toBeVisible();
  const lines = [...log.log.children];
  expect(lines.map(({ className }) => className)).toEqual(['log-line', 'msg mine', 'log-note', 'msg mine']);

  (lines[3] as HTMLElement).focus();
  await userEvent.keyboard('{ArrowUp}');
  expect(document.activeElement).toBe(lines[1]);
  await log.clock.pass(60_000);
  await expect.element(page.getByText('No receipt from Bot yet.')).toBeVisible();
});
