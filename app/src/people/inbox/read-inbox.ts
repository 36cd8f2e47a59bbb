import { every } from '../../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../../lib/flow/life.ts';
import type { Lock } from '../../../../lib/flow/lock.ts';
import type { MessageRelays } from './message-relays.ts';
import { createRelayReader, type RelayReader, type RelayReaderNeeds } from './read-relay.ts';

export type InboxReadingNeeds = Pick<
  RelayReaderNeeds,
  'account' | 'clock' | 'labels' | 'reachSeconds' | 'isNew' | 'take' | 'opened'
> & {
  readonly lock: Lock;
  /** The key that opens the copies lies on this device. */
  isKeyHere(): boolean;
  readonly relays: MessageRelays;
  /** Told of the relays before they are read, and when they are others. */
  useRelays?(urls: readonly string[]): void;
  /** How far a relay was read before. */
  spanOf(url: string): RelayReader['span'];
  /** It is this window's turn, until the signal aborts. Another one may have gone on with what is kept. */
  prepare(signal: AbortSignal): Promise<void>;
  onChange(): void;
};

export interface InboxReading {
  /** Another window of the program has the turn. */
  readonly isElsewhere: boolean;
  /** `none`: the account has published no inbox. `unchecked`: no relay could say whether it has. */
  readonly published: 'asking' | 'none' | 'unchecked' | 'known';
  /** The relays that are read now. */
  readonly relays: readonly RelayReader[];
  readonly isWanted: boolean;
  start(): void;
  stop(): void;
  /** Goes on where the last run ended. */
  next(): void;
  /** Goes through everything once more. */
  again(): void;
}

/** A window that waits longer for its turn reads that another one has it. */
const TURN_MS = 2_000;
/** So often the relays are gone through without a press. */
const RUN_MS = 3_600_000;
/** Strangers cost a signer elsewhere no more than this. */
const MOST_A_RUN = 256;
/** The most copies of one run where the key lies on this device: no signer has to be spared. */
const MOST_A_RUN_HERE = 8_192;

/** Reads the account's inbox on all its relays, in one window at a time, so that the signer is asked once. */
export function createInboxReading(needs: InboxReadingNeeds): InboxReading {
  const {
    account,
    clock,
    lock,
    relays,
    labels,
    reachSeconds,
    useRelays,
    spanOf,
    isNew,
    take,
    opened,
    isKeyHere,
    prepare,
    onChange,
  } = needs;
  let wanted: Life | null = null;
  /** The life of this window's turn, while it has one. */
  let turn: Life | null = null;
  let readers: readonly RelayReader[] = [];
  let published: InboxReading['published'] = 'asking';
  let isElsewhere = false;

  async function read(life: Life): Promise<void> {
    if (!life.current()) return;
    await prepare(life.signal);
    if (!life.current()) return;
    turn = life;
    life.onClose(relays.directory.onNews((pubkey) => pubkey === account && void findRelays(life)));
    life.onClose(every(clock, RUN_MS, next));
    void findRelays(life);
    await new Promise<void>((resolve) => life.onClose(resolve));
  }

  async function findRelays(life: Life): Promise<void> {
    const answer = await relays.directory.lookUp([account]).catch(() => null);
    if (!life.current()) return;
    const inbox = answer?.get(account);
    const usable = inbox?.relays.filter(relays.isPublicRelay) ?? [];
    published = usable.length > 0 ? 'known' : inbox ? 'none' : 'unchecked';
    if (usable.join() !== readers.map(({ url }) => url).join()) {
      closeRelays();
      if (usable.length > 0) useRelays?.(usable);
      readers = usable.map(readerOf);
      beginRun();
    }
    onChange();
  }

  const readerOf = (url: string) =>
    createRelayReader({
      account,
      clock,
      url,
      pool: relays.openPool(url),
      labels,
      reachSeconds,
      isNew,
      take,
      opened,
      spanBefore: () => spanOf(url),
      onChange(hasTaken) {
        // others may hold the same, for which they had no place
        if (hasTaken) for (const reader of readers) reader.goOn();
        onChange();
      },
    });

  /** A relay that makes copies up takes no places from the others. */
  function beginRun(): void {
    const most = isKeyHere() ? MOST_A_RUN_HERE : MOST_A_RUN;
    for (const reader of readers) reader.next(Math.ceil(most / readers.length));
  }

  function next(): void {
    beginRun();
    if (turn) void findRelays(turn);
  }

  function closeRelays(): void {
    for (const reader of readers) reader.close();
    readers = [];
  }

  return {
    get isElsewhere() {
      return isElsewhere;
    },
    get published() {
      return published;
    },
    get relays() {
      return readers;
    },
    get isWanted() {
      return wanted !== null;
    },
    start() {
      const life = createLife();
      wanted = life;
      const stopWaiting = clock.later(() => {
        isElsewhere = true;
        onChange();
      }, TURN_MS);
      life.onClose(stopWaiting);
      lock(`quendle.ordinary-message-copies.v1.${account}`, () => {
        stopWaiting();
        isElsewhere = false;
        return read(life);
      }).catch((error) => console.warn('The inbox could not be read:', error));
    },
    stop() {
      void wanted?.close();
      wanted = null;
      turn = null;
      isElsewhere = false;
      closeRelays();
    },
    next,
    again() {
      closeRelays();
      if (turn) void findRelays(turn);
    },
  };
}
