/*
 * Plays a random but repeatable run of a person writing in two windows of one device over an
 * unreliable line, while a second person reads. Ann's sets keep what she knows of each word: said,
 * sent, given up or undone. Steps start without being awaited, and a fake clock moves time on, so
 * that some run into each other. At the end the line is mended, the windows are killed and a new
 * one is opened; each word is then looked for among what was read, what still stands there and
 * what was given up.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createFakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { seeds } from '../../../../testing/seeds.ts';
import { createAnnsDevice, createReader, type Fate } from './windows-fixture.ts';

const SEEDS = seeds(process.env.SENDING_SEED);
const STEPS = 40;
const DAY = 86_400_000;
/**
 * Listed twice, so that 2 of 6 picks arrive.
 */
const FATES: readonly Fate[] = ['arrives', 'arrives', 'refused', 'lost', 'answer lost', 'not kept'];
/** Some things happen in the middle of others. */
const PAUSES = [1, 3, 10, 30, 300, 2_000, 5_000];

type Window = Awaited<ReturnType<ReturnType<typeof createAnnsDevice>['openWindow']>>;

// nobody forges here, and the curve would take most of the time
vi.mock('../../../../lib/crypto/nostr-keys.ts', async (load) => {
  const real = await load<{ publicKeyOf(secretKey: Uint8Array): string }>();
  const known = new Map<string, string>();
  return {
    ...real,
    // All signatures are the same text, which works because verifyDigest below agrees to
    // everything.
    signDigest: () => '0'.repeat(128),
    verifyDigest: () => true,
    publicKeyOf(secretKey: Uint8Array) {
      // The bytes are joined to a string for the key, since a Map would take two equal arrays for
      // different ones.
      const key = known.get(secretKey.join()) ?? real.publicKeyOf(secretKey);
      known.set(secretKey.join(), key);
      return key;
    },
  };
});

afterEach(() => vi.restoreAllMocks());

/** Each once: two windows may show the same draft, and then it may come together with itself. */
const wordsOf = (text: string): readonly string[] => [...new Set(text.match(/\bw\d+\b/g))];

/** Ann, who writes one new word after the other, and what she knows of them. */
function createAnn() {
  const said: string[] = [];
  const sent = new Set<string>();
  /** Deleted, or replaced by what came back. */
  const givenUp = new Set<string>();
  /** Taken back while it could not be out. */
  const undone = new Set<string>();

  /** Nobody sends twice what they know to be sent. */
  function write({ room: { draft } }: Window, ...more: readonly string[]): void {
    if (draft.subject) draft.turnTo(null);
    said.push(...more);
    // With 'w1 w2' in the box, w1 sent and w3 new, the box becomes 'w2 w3'.
    draft.write([...wordsOf(draft.text).filter((word) => !sent.has(word)), ...more].join(' '));
  }

  return {
    said,
    givenUp,
    undone,
    // The number is how many words were said before, so no word comes twice and a repeated one
    // must come from sending.
    type: (window: Window) => write(window, `w${said.length}`),
    async send(window: Window): Promise<void> {
      write(window);
      const { draft, submit } = window.room;
      const words = wordsOf(draft.text);
      await submit();
      // Text left in the box means that Ann cannot take the words as sent.
      if (draft.text !== '') return;
      for (const word of words) {
        sent.add(word);
        // Words sent anew may be read again, so they no longer count as taken back.
        undone.delete(word);
      }
    },
    /** One of the buttons under one of the unsent messages. */
    async press(window: Window, pick: <T>(list: readonly T[]) => T | undefined): Promise<void> {
      const { draft, outbox, editPending } = window.room;
      const row = pick(window.rows());
      const action = row && pick(row.actions);
      if (!action || action === 'diagnose') return;
      const words = wordsOf(row.text);
      // A row that offers neither edit nor undo may have reached the relay already. Deleting it
      // gives the words up, but does not promise that nobody reads them.
      const mayBeOut = !row.actions.some((each) => each === 'edit' || each === 'undo');
      if (action === 'retry') {
        await outbox.retry(row.id).catch(() => {}); // the reason stands on the screen
      } else if (action === 'delete') {
        if (!(await outbox.discard(row.id))) return;
        for (const word of words) givenUp.add(word);
        if (!mayBeOut) for (const word of words) undone.add(word);
      } else {
        // Read before editPending changes the box. Where a draft has a subject, its words are not
        // counted as replaced.
        const replaced = draft.subject ? [] : wordsOf(draft.text);
        const heard = window.said.length;
        await editPending(row.id);
        // the words may stand in the box already: two windows show the same draft
        if (window.said.slice(heard).some(({ text }) => text.includes('can no longer be edited'))) return;
        // Comes before the loop below: a word that was both in the box and in the message is first
        // given up and then taken out again, as it stands in the box now.
        for (const word of replaced) givenUp.add(word);
        for (const word of words) {
          for (const known of [sent, givenUp]) known.delete(word);
          undone.add(word);
        }
      }
    },
  };
}

test.each(SEEDS)(
  'whatever happens on the way, each message is read once or stands there, and no word is lost (%i)',
  async (seed) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {}); // of answers that the line lost
    const random = seededRandom(seed);
    const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)];
    const world = { clock: createFakeClock(undefined, settleQuickly), relay: createMemoryRelay() };
    const { clock } = world;
    const device = createAnnsDevice(world);
    const ben = await createReader(world);
    const ann = createAnn();
    let isCalm = false;
    // isCalm is looked at for each message anew, so setting it later also calms the windows that
    // are already open.
    const open = () => device.openWindow(() => (isCalm ? 'arrives' : (pick(FATES) ?? 'arrives')));
    const windows = [await open(), await open()];

    const wordsIn = ({ drafts, room }: Window) => {
      const { text, aside } = drafts.of(room.conversation.key);
      return wordsOf(`${text} ${aside.text}`);
    };
    function kill(window: Window): void {
      // where two windows write at the same time one draft is kept, and the person hears of the other before they close it
      if (window.drafts.mayBeLost) for (const word of wordsIn(window)) ann.givenUp.add(word);
      window.kill();
    }

    const happenings: Readonly<Record<string, (window: Window) => unknown>> = {
      type: ann.type,
      send: ann.send,
      async 'type and send'(window) {
        ann.type(window);
        await ann.send(window);
      },
      press(window) {
        // Prefers a window that has unsent messages, as pressing does nothing in one without rows.
        const busy = windows.filter((each) => each.rows().length > 0);
        return ann.press(pick(busy) ?? window, pick);
      },
      correct: ({ room }) => room.actions?.editLatest(),
      'correct and press'(window) {
        window.room.actions?.editLatest();
        return ann.press(window, pick);
      },
      cut: ({ line }) => line.cut(),
      mend: ({ line }) => line.mend(),
      'hear nothing': ({ line }) => Object.assign(line.ear, { isDeaf: !line.ear.isDeaf }),
      'another delay': () => device.settings.set('quendle.send-delay', pick(['0', '5', '10']) ?? '0'),
      async leave(window) {
        await window.leave();
        await window.comeBack();
      },
      async kill(window) {
        kill(window);
        // The new window takes the place of the old, so there are two again for the steps that
        // follow.
        windows[windows.indexOf(window)] = await open();
      },
      'new key': () => ben.session.rekey({}).catch(() => {}), // two at a time
    };
    const often = [
      'press',
      'press',
      'press',
      'press',
      'type and send',
      'type and send',
      'type and send',
      'type',
      'mend',
    ];
    // Adds to the 13 happenings 9 more entries, so that some come more often: press has 5 of 22
    // places, type and send 4, cut 1.
    const names = [...Object.keys(happenings), ...often];

    for (let step = 0; step < STEPS; step++) {
      if (random() < 0.03) await clock.sleep(DAY);
      const name = pick(names) ?? '';
      let isDone = false;
      // Not awaited, because the work can wait for the fake clock, which moves on in the lines
      // below.
      void Promise.resolve(happenings[name]?.(pick(windows) as Window)).then(() => {
        isDone = true;
      });
      await clock.pass(pick(PAUSES) ?? 0);
      // About one step in five is left unfinished, so that the next begins in its middle. Killing
      // and leaving are waited for, up to 100 times 100 ms of fake time.
      const isInTheMiddle = random() < 0.2 && name !== 'kill' && name !== 'leave';
      for (let wait = 0; !isInTheMiddle && !isDone && wait < 100; wait++) await clock.pass(100);
    }

    isCalm = true;
    for (const { line } of windows) {
      line.ear.isDeaf = false;
      line.mend();
    }
    await clock.pass(70_000);
    // What the windows held in memory goes with them, so the last window shows just what the
    // device has kept.
    for (const window of windows) kill(window);
    const last = await open();
    await clock.pass(70_000);

    // wordsOf gives a word once per message, so a repeat here means two messages: for w1, w2, w1
    // the last has index 2 but is first found at 0, and readTwice names it.
    const read = [...ben.read.values()].flatMap(wordsOf);
    // The places where a word may rightly be. One that Ann said and that is in none of them is
    // lost.
    const here = [...last.rows().flatMap(({ text }) => wordsOf(text)), ...wordsIn(last), ...ann.givenUp, ...read];
    expect({
      readTwice: read.filter((word, index) => read.indexOf(word) < index),
      undoneAndRead: read.filter((word) => ann.undone.has(word)),
      lost: ann.said.filter((word) => !here.includes(word)),
      leftBehind: last.rows().filter(({ status }) => status.includes('moved on')),
    }).toEqual({ readTwice: [], undoneAndRead: [], lost: [], leftBehind: [] });
  },
);
