/*
 * Draws a log of messages in the page and times how long one more takes to appear. `redraw` opens
 * a log at the first call for a count and keeps it, so later calls add to the same one, which
 * grows by a message each time. The conversation comes from a fixture; its messages and its
 * listener are replaced, so that an arrival can be announced by hand.
 */
import { createSpokenConversation } from '../app/src/conversation/log/log-fixture.ts';
import { createLogScreen } from '../app/src/conversation/log/show-log.ts';
import type { ChatMessage } from '../lib/chat/message.ts';
import { systemClock } from '../lib/flow/clock.ts';
import { busyRoom, PEOPLE, say } from './busy-room.ts';

/** Whatever comes after such a pause is drawn at once. */
const PAUSE_MS = 120;
const ACTIONS = {
  message: null,
  reactions: { quick: () => [], openAll: async () => {} },
  copy() {},
  showPerson() {},
  receive: () => {
    throw new Error('No message has a file');
  },
  delivery: { explain() {}, sendAgain() {} },
};

const [me, writer] = PEOPLE as [string, string];
const here = PEOPLE.map((participant, index) => ({ participant, name: `Person ${index}`, agent: index === 7 }));
const delivered = here.slice(1, 5).map(({ participant, agent }, at) => ({ participant, agent, at }));

/** A log on the page. Gives what lets one more message arrive, and says how many milliseconds that took. */
function openLog(count: number): () => Promise<number> {
  let messages = busyRoom(count);
  let tell = (_: readonly ChatMessage[]) => {};
  const { conversation, delivery, notes, news, place } = createSpokenConversation();
  const held = {
    ...conversation.log,
    // Read through a function, because `messages` becomes a new array with every arrival.
    messages: () => messages,
    onChange(listener: typeof tell) {
      // Only the latest listener is kept. The screen has to subscribe before the first arrival, or
      // `tell` does nothing.
      tell = listener;
      return () => {};
    },
  };
  const viewport = document.createElement('div');
  viewport.style.cssText = 'height: 600px; overflow-y: auto';
  const log = viewport.appendChild(document.createElement('div'));
  const arrivals = document.createElement('p');
  document.body.append(viewport, arrivals);
  const show = createLogScreen({
    viewport,
    log,
    arrivals,
    clock: systemClock,
    invite() {},
    joinRule: () => '',
    readers: () => null,
    write() {},
  });
  const busy = { ...conversation, log: held, me, people: () => here };
  show({ conversation: busy, notes, news, place, delivery: { ...delivery, delivered: () => delivered } }, ACTIONS);

  return async () => {
    // The pause is over before the clock starts, so it is not part of the figure.
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    const text = `Message ${messages.length}`;
    messages = [...messages, say(text, writer, text)];
    const begin = performance.now();
    tell(messages);
    const milliseconds = performance.now() - begin;
    // The drawing has to be done by the time `tell` returns. Were it put off, the figure would
    // leave it out, and this stops the run instead.
    if (!log.textContent?.includes(text)) throw new Error('The message was not drawn');
    return milliseconds;
  };
}

const logs = new Map<number, () => Promise<number>>();

function redraw(count: number): Promise<number> {
  const arrive = logs.get(count) ?? openLog(count);
  logs.set(count, arrive);
  return arrive();
}

Object.assign(globalThis, { redraw });
