/*
 * Runs the thread view in a real browser, with a composer from the fixture and a small inbox made
 * here. openThread puts Ann's thread with Ben on screen and returns handles to steer signer and
 * relays, to let messages arrive and to see what was marked as read. The tests then type and click
 * as a person would. Many type without clicking first, which works because showing a person
 * focuses the message box.
 */
import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { systemClock as clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import '../../../../testing/page-styles.ts';
import type { ThreadMessage } from '../inbox/threads.ts';
import { ann, ben, createWritingAnn, never, ONE, OWN, TWO } from '../write/write-fixture.ts';
import type { ThreadSubject } from './thread-intro.tsx';
import { createThreadView } from './thread-view.tsx';

const CEM = 'ce'.repeat(32);
const personOf = (pubkey: string, name: string): ThreadSubject => ({
  pubkey,
  name,
  picture: null,
  address: null,
  isRequest: false,
});

// The view finds its parts by fixed ids and the tests search the whole page, so the thread of the
// test before must be gone.
beforeEach(() => document.body.replaceChildren());

const said = (author: string, text: string, secondsAgo: number): ThreadMessage => ({
  id: text,
  author,
  text,
  sentAt: nowSeconds(clock) - secondsAgo,
  members: [ann, ben].sort(),
  peer: ben,
});

/** Ann's thread with Ben is on screen. */
function openThread(...messages: readonly ThreadMessage[]) {
  const world = createWritingAnn(clock);
  const { composer } = world.start();
  const read: string[] = [];
  // The inbox holds this very object. When arrive replaces its messages, the next draw sees them.
  const thread = { peer: ben, messages, unread: messages.length, sent: 0 };
  const inbox = {
    threads: [thread],
    status: null,
    // Push returns the new length, so this is true once any id has been recorded.
    markRead: async (ids: ReadonlySet<string>) => read.push(...ids) > 0,
  };
  const element = document.createElement('div');
  element.className = 'people-thread';
  element.style.height = '600px';
  document.body.append(element);
  const view = createThreadView(element, {
    clock,
    mend() {},
    say() {},
    inbox: () => inbox,
    composer: () => composer,
  });
  // Connected by hand, because the view does not listen to the composer itself. Without it, a
  // change of phase would not show until something else caused a draw.
  composer.onChange(view.draw);
  view.show(personOf(ben, 'Ben'));
  return {
    world,
    composer,
    view,
    read,
    arrive(message: ThreadMessage) {
      thread.messages = [...thread.messages, message];
      view.draw();
    },
  };
}

const box = page.getByRole('textbox', { name: 'Message Ben on Nostr' });
const sendButton = page.getByRole('button', { name: 'Send' });

test('a message leaves the box, stands in the thread, and says how far it has come', async () => {
  const { world } = openThread(said(ben, 'Do you have a kettle?', 60));
  // One of Ben's two relays refuses. The message still counts as sent, and the refusing relay is
  // named in the details.
  world.relay = (url) => (url === ONE ? Promise.reject(new Error('blocked: not here')) : Promise.resolve());
  await expect.element(box).toHaveFocus();
  await userEvent.keyboard('I do, I will bring it{Enter}');
  await expect.element(page.getByText('Sent to their inbox relay')).toBeVisible();
  await expect.element(box).toHaveValue('');
  await page.getByRole('button', { name: 'Delivery details' }).click();
  const details = `Their inbox relays: ${ONE}, ${TWO} · Your inbox relays: ${OWN} · Did not confirm: ${ONE}`;
  await expect.element(page.getByText(details)).toBeVisible();
});

test('while a message waits for the signer, the next one can be written and stays', async () => {
  const { world } = openThread();
  world.signer = never;
  await userEvent.keyboard('One{Enter}');
  await expect.element(page.getByText('Waiting for your signer to encrypt the recipient’s copy.')).toBeVisible();
  await userEvent.keyboard('Two{Enter}');
  // Enter reaches the form although the button is disabled. The text stays because canSend says no
  // while the first message is being prepared.
  await expect.element(box).toHaveValue('Two');
  await expect.element(sendButton).toBeDisabled();
  expect(page.getByRole('log').element().textContent).not.toContain('Two');
});

test('what was not sent says why, once to the ears, and can be written anew', async () => {
  const { world, view } = openThread();
  // Without a relay to send to, the message ends as not-sent.
  world.inboxes.set(ben, { relays: [] });
  await userEvent.keyboard('Hello{Enter}');
  const why = 'Not sent. This person needs usable inbox relays published in their Nostr app.';
  // The reason stands twice on the page: below the message, and after it in the paragraph for
  // screen readers, hence last().
  const announced = page.getByText(why).last();
  await expect.element(announced).toHaveAttribute('aria-live', 'polite');
  // Emptied by hand to see whether another draw fills it again. The wait of 100 ms outlasts the 50
  // ms after which news is written, so the one match left is the line below the message.
  announced.element().textContent = '';
  view.draw();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(page.getByText(why).elements()).toHaveLength(1);
  await page.getByRole('button', { name: 'Edit' }).click();
  await expect.element(box).toHaveValue('Hello');
  await expect.element(box).toHaveFocus();
  // Edit took the message back, so its line has left the thread as well.
  expect(page.getByText(why).elements()).toHaveLength(0);
});

test('counts bytes, as relays do', async () => {
  openThread();
  // An é takes two bytes in UTF-8: 2048 of them make 4096 bytes and fill the limit exactly. The
  // exclamation mark adds one byte more.
  await box.fill('é'.repeat(2048));
  await expect.element(page.getByText('0 bytes left')).toBeVisible();
  await expect.element(sendButton).toBeEnabled();
  await box.fill(`${'é'.repeat(2048)}!`);
  await expect.element(page.getByText('Too long by 1 bytes')).toBeVisible();
  await expect.element(sendButton).toBeDisabled();
});

test('what is in sight counts as read, and only what comes in is read out', async () => {
  const { read, arrive } = openThread(said(ben, 'Before', 60), said(ann, 'My own', 50));
  await expect.poll(() => read).toEqual(['Before']);
  arrive(said(ben, 'Now', 0));
  await expect.element(page.getByText('Ben: Now')).toHaveAttribute('aria-live', 'polite');
  // Each report names all messages of the other person, not just the new one, so "Before" comes
  // twice. Ann's own message is never among them.
  expect(read).toEqual(['Before', 'Before', 'Now']);
  expect(page.getByText('Ben: Before').elements()).toHaveLength(0);
});

test('each person has a draft of their own', async () => {
  const { view } = openThread();
  await userEvent.keyboard('For Ben');
  view.show(personOf(CEM, 'Cem'));
  await expect.element(page.getByRole('textbox')).toHaveValue('');
  // Typed without a click: changing to another person has to move the focus into the box again.
  await userEvent.keyboard('For Cem');
  view.show(personOf(ben, 'Ben'));
  await expect.element(box).toHaveValue('For Ben');
});

test('a stranger has neither name nor picture, and can be blocked before one answers', async () => {
  const { view } = openThread(said(ben, 'Win a prize', 5));
  let isBlocked = false;
  const block = () => {
    isBlocked = true;
  };
  // The key is still Ben's, so this redraws the open thread as a request. The address is given on
  // purpose, to prove that it is not shown.
  view.show({ ...personOf(ben, 'npub1f49ke…qsy2'), isRequest: true, address: 'ann@bank.example', block });
  await expect.element(page.getByText('Message request')).toBeVisible();
  expect(document.body.textContent).not.toContain('bank');
  await page.getByRole('button', { name: 'Block' }).click();
  expect(isBlocked).toBe(true);
});
