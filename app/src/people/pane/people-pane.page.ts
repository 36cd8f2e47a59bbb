/*
 * Tests the people pane in a browser, with real pointer, keyboard and layout, over the world of
 * the fixture. A test opens its own pane, changes that world or acts on the page, and then reads
 * the labels of the rows, the text of the list or the calls of `show`. After change() the list can
 * be read at once; where a click starts asynchronous work, the check polls.
 */
import { npubEncode } from 'nostr-tools/nip19';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createLife } from '../../../../lib/flow/life.ts';
import { formatShortTime } from '../../../../lib/ui/dates.ts';
import { shortNpub } from '../../account/short-npub.ts';
import { ME, openPane, threadWith } from './pane-fixture.ts';

/**
 * One hex digit 64 times has the length of a public key. The cast is needed because map() gives
 * string[], from which TypeScript cannot tell that four entries exist.
 */
const [ANN, BEN, CEM, DOT] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64)) as [string, string, string, string];
/** When all messages here were sent. */
const SENT = formatShortTime(1, Date.now());
const FRIENDS = new Map([
  [ANN, 'Ann'],
  [BEN, 'Ben'],
]);

/**
 * Shows the pane at once, since it ignores news while it is hidden. Closing is registered before
 * that, so the elements go even when a test fails. `rows` queries anew at each call.
 */
function open(...[world, needs]: Parameters<typeof openPane>) {
  const opened = openPane(world, needs);
  onTestFinished(() => void opened.close());
  opened.pane.setShown(true);
  const rows = () => [...opened.list.querySelectorAll('.personRow > button')].map((row) => row.ariaLabel);
  return { ...opened, rows };
}

const field = () => page.getByLabelText('Find a person');

test('the list says who wrote, and of strangers only that they did', () => {
  // Three cases in one list: 100 unread are capped at 99+ in the badge but not in the label, a
  // stranger's text is withheld, and a last message by ME gets “You:” and no badge.
  const threads = [threadWith(ANN, 'Hello', 100), threadWith(CEM, 'Buy this'), threadWith(BEN, 'See you', 0, ME)];
  const { list, rows } = open({ follows: FRIENDS, threads, strangers: [CEM] });
  expect(rows()).toEqual([
    `Ann, 100 unread, ${SENT}, Hello`,
    expect.stringMatching(`^npub1.*, message request, ${SENT}$`),
    `Ben, ${SENT}, You: See you`,
  ]);
  expect([...list.querySelectorAll('.badge')].map(({ textContent }) => textContent)).toEqual(['99+', '1']);
  expect(list.textContent).not.toContain('Buy this');
});

test('a stranger who writes keeps their key, and the person reads how they know them', () => {
  const show = vi.fn();
  const { offers, pane } = open({ threads: [threadWith(CEM, 'Hi Ada')], strangers: [CEM] }, { show });
  const met = { name: 'Cem', room: 'Summer at the lake' };
  // The name from the room comes in `met`, beside the short key, and does not take its place as
  // the name.
  offers.add(createLife(), { metInRoom: (pubkey) => (pubkey === CEM ? met : null) });
  pane.choose(CEM);
  expect(show).toHaveBeenLastCalledWith(expect.objectContaining({ name: shortNpub(CEM), picture: null, met }));
});

test('a person is found by their key, and is gone from the screen with the account', async () => {
  const show = vi.fn();
  const { list, change } = open({ threads: [threadWith(CEM, 'Buy this')], strangers: [CEM] }, { show });
  // Begins like a key but cannot be parsed as one, which gives a different note from a name that
  // matches nobody.
  await userEvent.fill(field(), 'npub1nothing');
  expect(list.textContent).toContain('That is not a whole key.');
  for (const [pubkey, isRequest] of [
    [DOT, false],
    [CEM, true],
  ] as const) {
    // Enter presses a row when exactly one stands outside the new messages, so the typed key has
    // to give a single row there. DOT has not written and is no request; CEM has, and stays one.
    await userEvent.fill(field(), npubEncode(pubkey));
    await userEvent.keyboard('{Enter}');
    expect(show).toHaveBeenLastCalledWith(expect.objectContaining({ pubkey, isRequest }));
  }
  await userEvent.fill(field(), 'jonas');
  expect(list.textContent).toContain('No matching contacts');
  // The query “jonas” is still in the field here. Signing out must drop it, or its note would
  // greet the next account.
  change({ account: null });
  expect(show).toHaveBeenLastCalledWith(null);
  expect(list.textContent).toContain('Sign in with Nostr');
  // the next person has not searched yet
  change({ account: DOT });
  expect(list.textContent).not.toContain('No matching contacts');
});

test('a person who searches still sees who has written, and finds the whole list when they come back', async () => {
  const show = vi.fn();
  const { list, pane, rows } = open({ follows: FRIENDS, threads: [threadWith(ANN, 'Hello')] }, { show });
  // Ann does not match “ben”, yet her new message stays in view under its own heading. It does not
  // count for Enter, which therefore opens Ben.
  await userEvent.fill(field(), 'ben');
  expect([...list.querySelectorAll('h3')].map(({ textContent }) => textContent)).toEqual(['Following', 'New messages']);
  await userEvent.keyboard('{Enter}');
  expect(show).toHaveBeenLastCalledWith(expect.objectContaining({ pubkey: BEN }));
  pane.setShown(false);
  pane.setShown(true);
  await expect.element(field()).toHaveValue('');
  expect(rows()).toHaveLength(2);

  // DOT is known through the typed key alone. Hiding the pane clears the query but keeps the
  // chosen stranger, so three rows come back and DOT is still the current one.
  await userEvent.fill(field(), npubEncode(DOT));
  await userEvent.keyboard('{Enter}');
  pane.setShown(false);
  pane.setShown(true);
  expect([rows().length, list.querySelector('[aria-current]')?.closest('li')?.dataset.person]).toEqual([3, DOT]);
});

test('rows stay where they are while the person points at them', async () => {
  const threads = [threadWith(ANN, 'One'), threadWith(BEN, 'Two')];
  const { change, rows } = open({ follows: FRIENDS, threads });
  const names = () => rows().map((label) => label?.split(',')[0]);
  // From here the places of the last draw hold: Ann 0, Ben 1. The next change puts Ben first, and
  // the text of his row changes while its place does not.
  await userEvent.hover(page.getByRole('button', { name: 'Ben' }));
  change({ threads: [threadWith(BEN, 'Three'), threadWith(ANN, 'One')] });
  expect([names(), rows()[1]]).toEqual([['Ann', 'Ben'], `Ben, 1 unread, ${SENT}, Three`]);
  // The pointer leaves the rows, which ends the hold and draws them in the new order.
  await userEvent.hover(field());
  expect(names()).toEqual(['Ben', 'Ann']);
});

test('a long list grows as it is scrolled', async () => {
  // The index in hex, padded to 63 places after a 1, makes 300 different keys of 64 digits: 255
  // becomes 1, then 61 zeros, then ff.
  const many = Array.from(
    { length: 300 },
    (_, index) => [`1${index.toString(16).padStart(63, '0')}`, `Ann ${index}`] as const,
  );
  const { list, rows } = open({ follows: new Map(many) });
  const scroll = list.querySelector('#peopleRows') as HTMLElement;
  // With a height of its own the list is what scrolls; otherwise setting scrollTop below would
  // move nothing.
  scroll.style.cssText = 'display: block; height: 400px; overflow-y: auto';
  // The list begins with 30 rows, and an end that is already near adds 100, so 130 is fine here as
  // well.
  await expect.poll(() => rows().length).toBeLessThan(200);
  await expect
    .poll(() => {
      // Each poll goes to the end again, because new rows move the end away: 30, 130, 230, then
      // all 300.
      scroll.scrollTop = scroll.scrollHeight;
      return rows().length;
    })
    .toBe(300);
});

test('a blocked person is gone from the list, and the status says where they can be unblocked, until they are', async () => {
  const { list, rows, offers, blocks } = open({ follows: FRIENDS });
  await page.getByRole('button', { name: 'Ben' }).click();
  await page.getByRole('button', { name: 'More for Ben' }).click();
  const items = () => [...document.querySelectorAll('[role=menuitem]')].map(({ textContent }) => textContent);
  // nobody offers calls or private chats
  expect(items()).toEqual(['Contact info', 'Copy public key', 'Block Ben']);
  await userEvent.keyboard('{Escape}');
  const checkWords = vi.fn(async () => 'The private chat is still opening.');
  const life = createLife();
  offers.add(life, { checkWords });
  await page.getByRole('button', { name: 'Ann' }).click();
  // Without messages the label of the row is the bare name, which the button in the bar has too.
  // The list stands before the bar in the document, so the first match is the row and the last is
  // the bar's.
  await page.getByRole('button', { name: 'Ben', exact: true }).first().click();
  await page.getByRole('button', { name: 'Ben', exact: true }).last().click();
  await page.getByRole('button', { name: 'Check words together' }).click();
  await expect.element(page.getByText('The private chat is still opening.')).toBeVisible();
  // Ends the offer, which holds as long as its life does.
  await life.close();
  await page.getByRole('button', { name: 'Block Ben' }).click();
  await expect.poll(rows).toEqual(['Ann']);
  expect(list.textContent).toContain('Ben is blocked on this device. Settings › Privacy');
  // The note about the block disappears by itself, as its condition no longer holds at the next
  // draw.
  await blocks.unblock(BEN);
  await expect.poll(rows).toEqual(['Ann', 'Ben']);
  expect(list.textContent).not.toContain('is blocked');
  await blocks.block(BEN);
  // A blocked key gives no row even when it is typed whole, so the note has to say why.
  await userEvent.fill(field(), npubEncode(BEN));
  expect(list.textContent).toContain('You have blocked this person.');
});

test('strangers are looked for on a public relay only when the person asks', async () => {
  const find = vi.fn(async () => [{ pubkey: DOT, name: 'Ann', event: null }]);
  const { rows } = open({ follows: FRIENDS }, { search: { server: 'search.example', find } });
  await userEvent.fill(field(), 'an');
  expect(find).not.toHaveBeenCalled();
  await page.getByRole('button', { name: 'Search Nostr for “an”' }).click();
  // she is called like a friend
  await expect.poll(() => rows().at(-1)).toMatch(/^Ann · npub1/);
  // Comes within 1500 ms of the first click, so it is refused with a note and `find` is not called
  // again.
  await page.getByRole('button', { name: 'Search Nostr for “an”' }).click();
  await expect.element(page.getByText('Wait a moment and try again.')).toBeVisible();
  expect(find).toHaveBeenCalledOnce();
});
