/*
 * Builds a quiet room of several people around one test relay and one fake clock, and records what
 * that relay could observe. Each person's transport runs over a watched connection, which notes
 * every attempt in `seen` and every accepted wrap in `posted`. State that has to outlive a
 * program, such as the kept posting, stays beside the transport, so a person can leave, die and
 * come back. Random numbers depend only on the time and the person's index, so two runs with the
 * same steps can be compared.
 */
import { type NostrEvent, tagValue } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { createPerson } from '../session/person-fixture.ts';
import { authoritySk, createWorld } from '../session/session-fixture.ts';
import { GIFT_WRAP } from './padded-wrap.ts';
import { type KeptPosting, SLOT_SECONDS } from './posting.ts';
import { openQuietRoomTransport, type QuietTransport } from './quiet-transport.ts';

export type QuietPerson = ReturnType<typeof createRoom>['people'][number];

/**
 * Leaves out keys, ciphertext and tag values, which differ between runs, and keeps what must be
 * equal: kind, length and tag names.
 */
const shapeOf = ({ kind, content, tags }: NostrEvent) => `${kind} ${content.length} ${tags.map(([name]) => name)}`;

/** Every person belongs to the room, and the first one keeps it. A person who is named twice has two computers. */
export function createRoom(names: readonly string[]) {
  const world = createWorld();
  const { clock, relay } = world;
  // Keyed by name, so two computers with one name get the same identity.
  const own = new Map(names.map((name) => [name, localIdentity(generateDeviceKeys().secretKey)]));
  const identities = names.map((name) => own.get(name) as ReturnType<typeof localIdentity>);
  const policy = { tier: 'open', members: identities.map(({ pubkey }) => pubkey), quiet: true } as const;
  /** Everything that the relay can see: which connection does what, and when. */
  const seen: string[] = [];
  /** The wraps that the relay has accepted. */
  const posted: { readonly by: number; readonly slot: number; readonly to: string | undefined }[] = [];

  function watched(by: number, isAlive: () => boolean): Transport {
    const line = relay.connect();
    const note = (what: string) => seen.push(`${clock.nowMs()} ${by} ${what}`);
    return {
      ...line,
      // Attempts are noted before the relay answers, so refused wraps appear in `seen` too. A
      // refusal throws at the await and never reaches `posted`. After a death the call resolves
      // without sending anything.
      async publish(event) {
        if (!isAlive()) return;
        note(shapeOf(event));
        await line.publish(event);
        const slot = Math.floor(clock.nowMs() / SLOT_SECONDS / 1000);
        if (event.kind === GIFT_WRAP) posted.push({ by, slot, to: tagValue(event, 'p') });
      },
      subscribe(filters, ...rest) {
        // Only the listed fields are noted. Other parts of a filter, such as keys, are not
        // compared.
        note(JSON.stringify(filters.map(({ kinds, since, until, limit }) => [kinds, since, until, limit])));
        return line.subscribe(filters, ...rest);
      },
    };
  }

  const people = names.map((name, index) => {
    const identity = identities[index] as (typeof identities)[0];
    let isAlive = true;
    // Lives outside the transport, so the next one starts with the last slot and the used counters
    // of the one before.
    let kept: KeptPosting | null = null;
    let transport: QuietTransport | null = null;
    /** Returns the same number at the same time, whatever happened before. */
    const random = () => (Math.imul(Math.floor(clock.nowMs() / 1000) + index * 7919, 2_654_435_761) >>> 0) / 2 ** 32;

    const person = createPerson(world, name, {
      room: { policy, ...(index === 0 && { authoritySk }) },
      device: {
        // Each read opens a new transport, and `transport` then points to the latest one.
        get transport() {
          transport = openQuietRoomTransport(
            watched(index, () => isAlive),
            {
              policy,
              participant: identity.pubkey,
              isPaired: false,
              clock,
              random,
              kept,
              keep(posting) {
                kept = posting;
              },
              reserved: () => [],
              // Answers false while the person is away, because there is no session to ask.
              isOwnDevice: (device) => person.isHere && person.here().isOwnDevice(device),
            },
          );
          return transport;
        },
      },
      person: { identity },
    });
    return {
      ...person,
      pubkey: identity.pubkey,
      // The spread above copies the value of this moment. The getter reads the present one.
      get isHere() {
        return person.isHere;
      },
      /** Resolves when the message has left. */
      writes: (text: string) => person.here().chat.send(text),
      secondsUntil: (eventId: string) => transport?.secondsUntil(eventId) ?? null,
      async comes() {
        // Set before the person comes, or the first events would be dropped by the watched
        // connection.
        isAlive = true;
        await person.comes();
      },
      async goes() {
        // The person goes first, while the transport can still carry what they send on leaving.
        await person.goes();
        transport?.close();
      },
      /** Ends the program without a goodbye. */
      async dies() {
        // Set first, so that nothing published from here on reaches the relay.
        isAlive = false;
        transport?.close();
        await person.goes();
      },
    };
  });
  return { ...world, people, seen, posted };
}
