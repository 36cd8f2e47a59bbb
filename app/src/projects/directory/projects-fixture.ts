/*
 * Builds people, computers and relays in memory for tests of the project directory. A person has
 * one key, which all its computers share, while each computer keeps records of its own and runs
 * one directory over them. What a directory publishes goes to the relays that its computer
 * reaches, and with a line from createLine it passes through the common relay to the lines of the
 * others. Delays come from the clock and the random source handed in, so a seeded run can be
 * repeated.
 */
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, pause } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import {
  createInboxRelay,
  createMemoryRecords,
  createPhone,
  type InboxRelay,
} from '../../people/inbox/inbox-fixture.ts';
import type { ProjectDefinition } from '../records/definition.ts';
import type { PROJECT_LABELS } from '../records/wrap.ts';
import { wrapForProject } from '../records/wrap.ts';
import { createProjectDirectory, type ProjectDirectoryNeeds } from './project-directory.ts';

/** Somebody with one key, a phone that holds it, and computers. */
export function createProjectPerson(clock: Clock, random: () => number, relays: readonly InboxRelay[]) {
  const secretKey = newSecretKey();
  const pubkey = publicKeyOf(secretKey);
  const phone = createPhone(clock, secretKey);
  const identity = { pubkey, signEvent: async (event: Parameters<typeof signEvent>[0]) => signEvent(event, secretKey) };

  /** `own`: the relays as this computer reaches them. */
  function createComputer({ own = relays, time = clock }: { own?: readonly InboxRelay[]; time?: Clock } = {}) {
    const records = createMemoryRecords();
    const told: string[] = [];
    const start = (more: Partial<ProjectDirectoryNeeds> = {}) => {
      const directory = createProjectDirectory({
        clock: time,
        random,
        records,
        identity,
        // Runs the work at once and shuts nobody out. Two directories over the same records would
        // not be kept apart, so restart closes the old one first.
        lock: (_name, work) => work(),
        relays: {
          directory: {
            lookUp: async () => new Map([[pubkey, { relays: own.map(({ url }) => url), createdAt: 1 }]]),
            onNews: () => () => {},
            learn() {},
            forget() {},
          },
          isPublicRelay: () => true,
          // Only relays in `own` can be opened: for another url `find` gives undefined, and the
          // call throws.
          openPool: (url) => (own.find((relay) => relay.url === url) as InboxRelay).openPool(),
        },
        signer: () => phone.signer,
        isKnown: () => false,
        isBlocked: () => false,
        // The wrap travels up to two seconds each way. Whether it is still wanted, and which
        // relays are there, is looked up after the first pause, so a change in between counts.
        // With no relay there, the answer is false.
        async publish({ wrap }, isWanted) {
          await pause(clock, random() * 2000);
          if (!isWanted()) return false;
          const there = own.filter(({ isAway }) => !isAway);
          for (const relay of there) relay.take(wrap);
          await pause(clock, random() * 2000);
          return there.length > 0;
        },
        gaveWay: (text) => void told.push(text),
        ...more,
      });
      directory.allow(true);
      return directory;
    };
    let directory = start();
    return {
      owner: { pubkey, identity },
      records,
      told,
      // A getter, since restart puts another directory in its place: a reference kept from before
      // would be to the closed one.
      get directory() {
        return directory;
      },
      get projects() {
        return directory.snapshot().projects;
      },
      /** The one that is called so. */
      named: (name: string) => directory.snapshot().projects.find(({ definition }) => definition?.name === name),
      // Keeps the records, as a computer does that is switched on again. `more` holds for this
      // start alone: a later restart without it is back at the defaults.
      async restart(more?: Partial<ProjectDirectoryNeeds>) {
        await directory.close();
        directory = start(more);
      },
    };
  }

  return { pubkey, secretKey, phone, identity, createComputer };
}

/** The relay as a computer sees it that can be cut off from it. */
export function createLine(clock: Clock, relay: InboxRelay): InboxRelay {
  const line = createInboxRelay(clock, relay.url);
  // The relay's own `take` is kept before it is replaced. Each further line wraps the one before,
  // so with two lines an event reaches the relay, then the first line, then the second.
  const [takeHere, takeThere] = [line.take, relay.take];
  relay.take = (event) => {
    takeThere(event);
    takeHere(event);
  };
  // Goes through the relay, whose `take` is looked up at the call and so includes lines made
  // later. The line itself gets the event by `takeHere`; calling `line.take` there would never
  // end.
  line.take = (event) => relay.take(event);
  return line;
}

/**
 * The owner is not added and duplicates stay, so callers name each member once, the owner
 * included.
 */
export const projectWith = (name: string, ...people: readonly string[]): ProjectDefinition => ({
  name,
  members: people.map((pubkey) => ({ pubkey, kind: 'person', epoch: 1 })),
  rooms: [],
  archived: false,
  authorityRevision: 1,
});

type Label = (typeof PROJECT_LABELS)[number];

/** What anybody can send. */
export const emptyProjectWrap = (reader: string, label: Label, now: number, random: () => number): NostrEvent =>
  wrapForProject({ content: 'x'.repeat(99) } as NostrEvent, reader, label, { now, random });
