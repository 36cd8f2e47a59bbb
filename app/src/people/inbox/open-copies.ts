import { type Clock, pause } from '../../../../lib/flow/clock.ts';
import type { OpenedCopy } from '../../../../lib/gift-wrap/open-copy.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';

/**
 * What it means that a signer did not open something. `copy`: the copy can never be opened. `trouble`: it says nothing about the
 * copy. `unclear`: one of both. `refused`: the person has to allow it first.
 */
export type OpeningFailure = 'copy' | 'trouble' | 'unclear' | 'refused';

/** Nothing comes of what no signer will ever open. */
type Nothing = { readonly kind: 'nothing' };

export type CopyOpenerNeeds<Opened = OpenedCopy> = {
  readonly clock: Clock;
  /** Asks the signer. */
  open(copy: NostrEvent): Promise<Opened>;
  judge(failure: unknown): OpeningFailure;
  /** Asks the signer for something that it can open. Rejects as `open` does. */
  prove(): Promise<void>;
  take(copy: NostrEvent, opened: Opened | Nothing): void;
  /** Some copies were opened, or the signer does something else now. */
  onChange(): void;
};

export interface CopyOpener {
  /** Whether the signer opens what it is asked for. */
  readonly signer: 'answers' | 'silent' | 'refuses';
  /** How many copies it was not asked for yet. */
  readonly untried: number;
  readonly isEmpty: boolean;
  /** Tells once whether some copies had to give way to others: relays still have them. */
  hasLost(): boolean;
  has(id: string): boolean;
  /** Resolves when the signer was asked for all that it can be asked for now. */
  settled(): Promise<void>;
  add(copy: NostrEvent): void;
  /** Asks at once for everything that waits. */
  start(): void;
  /** What the signer is asked for by now is still taken. */
  stop(): void;
}

const MOST_AT_ONCE = 16;
const FIRST_PAUSE_MS = 2_000;
const LONGEST_PAUSE_MS = 300_000;
/** A stranger may have sent something that no signer answers. What comes after it waits no longer than this. */
const LONGEST_PAUSE_FOR_NEW_MS = 30_000;
/** Whatever made trouble most often gives way. Relays still have it. */
const MOST_WAITING = 512;
/** So often the signer fails with a copy, and opens something else right after, before the copy is given up. */
const MOST_UNCLEAR = 2;
const BETWEEN_UNCLEAR_MS = 5_000;

/**
 * The length in characters from which a copy is long. Relays between here and a remote signer may not carry more, and then no
 * answer comes.
 */
const LONG = 32_768;

type Waiting = {
  readonly copy: NostrEvent;
  readonly tries: number;
  readonly unclear: number;
  readonly notBefore: number;
};

const isLong = ({ copy }: Waiting) => copy.content.length > LONG;

const NOTHING: Nothing = { kind: 'nothing' };

/** Has the signer open what came. One that sleeps is asked for one copy at a time, and ever more rarely. */
export function createCopyOpener<Opened = OpenedCopy>({
  clock,
  open,
  judge,
  prove,
  take,
  onChange,
}: CopyOpenerNeeds<Opened>): CopyOpener {
  const queue = new Map<string, Waiting>();
  let signer: CopyOpener['signer'] = 'answers';
  let hasAnswered = false;
  /** The number of unanswered requests in a row, the last one at this time. */
  let silences = 0;
  let silentAt = 0;
  let hasLost = false;
  let isOn = false;
  let isRunning = false;
  let running = Promise.resolve();
  let stopResting = () => {};

  function readyAt({ tries, notBefore }: Waiting): number {
    if (silences === 0) return notBefore;
    const pause = Math.min(FIRST_PAUSE_MS * 2 ** (silences - 1), LONGEST_PAUSE_MS);
    return Math.max(notBefore, silentAt + (tries === 0 ? Math.min(pause, LONGEST_PAUSE_FOR_NEW_MS) : pause));
  }

  function nextBatch(): readonly Waiting[] {
    if (!isOn || signer === 'refuses') return [];
    const now = clock.steadyMs();
    const ready = [...queue.values()].filter((waiting) => readyAt(waiting) <= now);
    // those that made trouble, or may, stand behind the others
    const [first, ...others] = ready.sort((a, b) => a.tries - b.tries || Number(isLong(a)) - Number(isLong(b)));
    if (!first) return [];
    // some signers fail only because they are asked for much at once
    if (!hasAnswered || first.unclear > 0) return [first];
    return [first, ...others.filter(({ unclear }) => unclear === 0)].slice(0, MOST_AT_ONCE);
  }

  function run(): void {
    if (isRunning) return;
    isRunning = true;
    stopResting();
    running = openReady();
  }

  async function openReady(): Promise<void> {
    for (let batch = nextBatch(); batch.length > 0; batch = nextBatch()) {
      await openAll(batch);
      // a key on this device keeps the page busy
      await pause(clock, 0);
    }
    isRunning = false;
    if (!isOn || signer === 'refuses' || queue.size === 0) return;
    const next = Math.min(...[...queue.values()].map(readyAt));
    stopResting = clock.later(run, next - clock.steadyMs());
  }

  async function openAll(batch: readonly Waiting[]): Promise<void> {
    const answers = await Promise.all(batch.map(openOne));
    const excuse = answers.includes('unclear') ? await prove().then(() => null, judge) : null;
    const ownFault = excuse === 'refused' ? 'refused' : 'trouble';
    const failures = answers.map((failure) => (failure === 'unclear' && excuse ? ownFault : failure));
    for (const [index, waiting] of batch.entries()) putBack(waiting, failures[index] ?? null);
    hasAnswered = failures.some((failure) => failure !== 'trouble' && failure !== 'refused');
    if (failures.includes('refused')) signer = 'refuses';
    else if (hasAnswered) signer = 'answers';
    else if (!batch.every(isLong)) signer = 'silent';
    silences = hasAnswered || signer === 'refuses' ? 0 : silences + 1;
    silentAt = clock.steadyMs();
    onChange();
  }

  async function openOne({ copy }: Waiting): Promise<OpeningFailure | null> {
    const [answer] = await Promise.allSettled([open(copy)]);
    const failure = answer.status === 'rejected' ? judge(answer.reason) : null;
    if (answer.status === 'fulfilled') finish(copy, answer.value);
    else if (failure === 'copy') finish(copy, NOTHING);
    return failure;
  }

  function finish(copy: NostrEvent, opened: Opened | Nothing): void {
    queue.delete(copy.id);
    take(copy, opened);
  }

  function putBack({ copy, tries, unclear }: Waiting, failure: OpeningFailure | null): void {
    if (!failure || failure === 'copy') return;
    if (failure !== 'unclear') queue.set(copy.id, { copy, tries: tries + 1, unclear, notBefore: 0 });
    else if (unclear + 1 === MOST_UNCLEAR) finish(copy, NOTHING);
    else {
      const notBefore = clock.steadyMs() + BETWEEN_UNCLEAR_MS;
      queue.set(copy.id, { copy, tries: tries + 1, unclear: unclear + 1, notBefore });
    }
  }

  return {
    get signer() {
      return signer;
    },
    get untried() {
      return [...queue.values()].filter(({ tries }) => tries === 0).length;
    },
    get isEmpty() {
      return queue.size === 0;
    },
    hasLost() {
      const before = hasLost;
      hasLost = false;
      return before;
    },
    has: (id) => queue.has(id),
    settled: () => running,
    add(copy) {
      if (queue.size >= MOST_WAITING) {
        const [worst] = [...queue.values()].sort((a, b) => b.tries - a.tries);
        queue.delete(worst?.copy.id ?? '');
        hasLost = true;
      }
      queue.set(copy.id, { copy, tries: 0, unclear: 0, notBefore: 0 });
      run();
    },
    start() {
      isOn = true;
      silences = 0;
      if (signer === 'refuses') signer = 'answers';
      run();
    },
    stop() {
      isOn = false;
      stopResting();
    },
  };
}
