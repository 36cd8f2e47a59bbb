import type { WebSocket } from 'ws';
import { type NostrEvent, signEvent } from '../lib/nostr/event.ts';
import { KINDS } from '../lib/room/kinds.ts';
import { createLivedInRoom, MINUTE } from '../testing/lived-in-room.ts';
import { startPerson } from '../testing/person.ts';
import { startRelay } from '../testing/relay.ts';
import { openSocket, publish } from './relay.ts';
import { whenDrawn } from './when-drawn.ts';

/** Milliseconds on the way of one message, and of an event just like it that only passes through the relay. */
export type MessageTime = { readonly program: number; readonly bare: number };

type Person = Awaited<ReturnType<typeof startPerson>>;

const LAST_WORDS = 'So it is settled, see you on Saturday';
const BARE_KEY = new Uint8Array(32).fill(1);
/** No program follows it. */
export const BARE_STREAM = 'ab'.repeat(32);

/**
 * Two people with a program each write to each other, in a room where so much was said before. In between, two plain sockets
 * do the same.
 */
export async function timeMessages(said: number, count: number): Promise<readonly MessageTime[]> {
  const relay = await startRelay();
  const people = await Promise.all([startPerson({ relay: relay.url }), startPerson({ relay: relay.url })]);
  const sockets = await Promise.all([openSocket(relay.url), openSocket(relay.url)]);
  const { link, talk } = createLivedInRoom(relay.url);
  try {
    await publish(sockets[0], await talk(said, said * MINUTE, LAST_WORDS));
    sockets[1].send(JSON.stringify(['REQ', 'bare', { kinds: [KINDS.CHAT], '#d': [BARE_STREAM], limit: 0 }]));
    await Promise.all([people[0].joins(link, 'Ada'), people[1].joins(link, 'Ann')]);
    for (const person of people) await person.sees(LAST_WORDS);
    const times: MessageTime[] = [];
    // the first one finds code that has never run
    for (let number = 0; number <= count; number++) {
      // with a dot, because the time of day follows: the first message at 07:15 would pass for the tenth
      const program = await writeMessage(...people, `Message ${number}.`);
      const written = [...relay.events.values()].findLast(({ kind }) => kind === KINDS.CHAT) as NostrEvent;
      const bare = await passOn(likeIt(written), ...sockets);
      if (number > 0) times.push({ program, bare });
    }
    return times;
  } finally {
    for (const socket of sockets) socket.close();
    await Promise.all(people.map((person) => person.close()));
    await relay.close();
  }
}

/** From the press of Send to the picture in which the other person reads it. One computer, so one clock. */
async function writeMessage(writer: Person, reader: Person, text: string): Promise<number> {
  await writer.fills('Message', text);
  const pressed = writer.evaluate<number>(
    `new Promise((done) => addEventListener('click', () => done(Date.now()), { capture: true, once: true }))`,
  );
  const read = reader.evaluate<number>(
    whenDrawn(`document.getElementById('chatLog').textContent.includes(${JSON.stringify(text)})`),
  );
  await writer.clicks('Send');
  return (await read) - (await pressed);
}

/** The same event in `BARE_STREAM`. */
export function likeIt({ kind, created_at, tags, content }: NostrEvent): NostrEvent {
  const elsewhere = tags.map(([name = '', ...rest]) => (name === 'd' ? [name, BARE_STREAM] : [name, ...rest]));
  return signEvent({ kind, created_at, tags: elsewhere, content }, BARE_KEY);
}

/** Until the other socket hears of the event. */
export async function passOn(event: NostrEvent, from: WebSocket, to: WebSocket): Promise<number> {
  const frame = JSON.stringify(['EVENT', event]);
  const heard = new Promise<number>((resolve) => {
    to.on('message', function listen(data) {
      if (!String(data).includes(event.id)) return;
      to.off('message', listen);
      resolve(performance.now());
    });
  });
  const sent = performance.now();
  from.send(frame);
  return (await heard) - sent;
}
