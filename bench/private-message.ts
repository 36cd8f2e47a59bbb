import { setTimeout as pause } from 'node:timers/promises';
import { npubEncode } from 'nostr-tools/nip19';
import { publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from '../lib/nostr/event.ts';
import { inboxRelayListTemplate } from '../lib/nostr/inbox-relays.ts';
import { startPerson } from '../testing/person.ts';
import { startRelay } from '../testing/relay.ts';
import { type MessageTime, passOn } from './message.ts';
import { openSocket, publish } from './relay.ts';
import { whenDrawn } from './when-drawn.ts';

const [ADA, ANN, BARE] = [1, 2, 3].map((digit) => new Uint8Array(32).fill(digit)) as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
];
const GIFT_WRAP = 1059;
const BARE_READER = publicKeyOf(BARE);

type Person = Awaited<ReturnType<typeof startPerson>>;

/**
 * Two people write to each other outside rooms. When it `isTroubled`, a relay that says where people read is dead, and so is one of
 * those on which they do: connections to it stand, and nothing ever comes.
 */
export async function timePrivateMessages(count: number, isTroubled: boolean): Promise<readonly MessageTime[]> {
  const [relay, dead] = await Promise.all([startRelay(), startRelay({ answer() {} })]);
  const relays = isTroubled ? [dead.url, relay.url] : [relay.url];
  const sockets = await Promise.all([openSocket(relay.url), openSocket(relay.url)]);
  const now = Math.floor(Date.now() / 1000);
  await publish(
    sockets[0],
    [ADA, ANN].map((key) => signEvent(inboxRelayListTemplate(relays, now), key)),
  );
  sockets[1].send(JSON.stringify(['REQ', 'bare', { kinds: [GIFT_WRAP], '#p': [BARE_READER], limit: 0 }]));
  const start = () => startPerson({ relay: relay.url, profileRelays: relays });
  const people = await Promise.all([start(), start()]);
  const [ada, ann] = people;
  try {
    await Promise.all([openThread(ada, ADA, ANN), openThread(ann, ANN, ADA)]);
    const times: MessageTime[] = [];
    // the first one finds code that has never run
    for (let number = 0; number <= count; number++) {
      const program = await writeMessage(ada, ann, `Message ${number}.`);
      const wrap = [...relay.events.values()].findLast(({ kind }) => kind === GIFT_WRAP) as NostrEvent;
      const bare = await passOn(signEvent({ ...wrap, tags: [['p', BARE_READER]] }, BARE), ...sockets);
      if (number > 0) times.push({ program, bare });
    }
    return times;
  } finally {
    for (const socket of sockets) socket.close();
    await Promise.all(people.map((person) => person.close()));
    await Promise.all([relay.close(), dead.close()]);
  }
}

async function openThread(person: Person, own: Uint8Array, other: Uint8Array): Promise<void> {
  await person.signsIn(Buffer.from(own).toString('hex'));
  await person.clicks('People');
  await person.fills('Find a person', npubEncode(publicKeyOf(other)));
  await person.presses('Enter');
  await person.sees('Encrypted Nostr messages.');
}

/** From the press of Enter to the picture in which the other person reads it. One computer, so one clock. */
async function writeMessage(writer: Person, reader: Person, text: string): Promise<number> {
  await writer.evaluate(`document.getElementById('peopleThreadInput').focus()`);
  await writer.types(text);
  // the one before may still be on its way
  while (await writer.evaluate(`document.getElementById('peopleThreadSend').disabled`)) await pause(10);
  // a key that is pressed at once may overtake a script
  await writer.evaluate(
    `void (pressed = new Promise((done) => addEventListener('keydown', () => done(Date.now()), { capture: true, once: true })))`,
  );
  const read = reader.evaluate<number>(
    whenDrawn(`document.getElementById('peopleThreadLog').textContent.includes(${JSON.stringify(text)})`),
  );
  await writer.presses('Enter');
  return (await read) - (await writer.evaluate<number>('pressed'));
}
