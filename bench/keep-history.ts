/*
 * Times how long it takes until a box holds a given number of notes, once through a whole recovery
 * and once through bare requests. A single generated key signs the notes, keeps both boxes and
 * opens encrypted payloads, so everything belongs to one account. The notes are put on a local
 * relay first; then two boxes are opened against it, and `timed` runs one kind of work on each and
 * checks that the notes got there. The import on this line gives Node an IndexedDB in memory.
 */
import 'fake-indexeddb/auto';
import '../testing/node.ts';
import { WebSocket } from 'ws';
import { packRequests } from '../app/src/history/box-line.ts';
import { createHistoryIndex } from '../app/src/history/history-index.ts';
import { createHistoryIndexStore } from '../app/src/history/index-store.ts';
import { openBox } from '../app/src/history/open-box.ts';
import { createMessageOpener } from '../app/src/history/open-messages.ts';
import { newProgress, recoveryWindows } from '../app/src/history/progress.ts';
import { runRecovery } from '../app/src/history/run.ts';
import { createMemoryRecords, openInbox } from '../app/src/people/inbox/inbox-fixture.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../lib/crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import { systemClock as clock, nowSeconds } from '../lib/flow/clock.ts';
import { signEvent } from '../lib/nostr/event.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { startBox } from '../testing/box.ts';
import { startRelay } from '../testing/relay.ts';
import { certificate } from '../testing/tls.ts';

/** Brings so many notes to a box, and hands the same ones to another box without reading, searching or remembering anything. */
export async function timeKeeping(count: number): Promise<{ readonly run: number; readonly bare: number }> {
  const annSk = newSecretKey();
  const account = publicKeyOf(annSk);
  const relay = await startRelay();
  // Note 0 is from now and every further one is a minute older, so 1000 notes reach back 999
  // minutes. Time and text differ, so each gets an id of its own.
  const notes = Array.from({ length: count }, (_, at) =>
    signEvent({ kind: 1, created_at: nowSeconds(clock) - 60 * at, tags: [], content: `Note ${at}` }, annSk),
  );
  for (const note of notes) relay.publish(note as Parameters<typeof relay.publish>[0]);
  const openPool = () => {
    const openSocket = (url: string) => new WebSocket(url, { ca: certificate().cert }) as never;
    // The pool gets an `identify` that does nothing, on top of its own methods.
    return Object.assign(new RelayPool([relay.url], { clock, random: Math.random, openSocket }), { identify() {} });
  };
  const pool = openPool();
  const signer = {
    isHere: true,
    decrypt: async (author: string, payload: string) => decryptNip44(payload, conversationKey(annSk, author)),
    judge: () => 'copy' as const,
  };
  const inbox = openInbox([], {
    account,
    clock,
    records: createMemoryRecords(),
    conditions: () => ({ mayUseRelays: true, isOn: false, isOnline: true, isVisible: true }),
    signer: () => signer,
  });

  // Starts a fresh box and opens a line to it. Both boxes share the relay, the key and the inbox.
  async function open() {
    const box = await startBox(relay.url, { keeperSk: annSk });
    const line = await openBox({
      account,
      node: box.node,
      relays: [relay.url],
      clock,
      random: Math.random,
      inbox,
      openPool,
      publish: (event) => pool.publish(event),
      signer: {
        pubkey: account,
        encrypt: async (peer, text) => encryptNip44(text, conversationKey(annSk, peer)),
        signEvent: async (event) => signEvent(event, annSk),
      },
    });
    return { box, line };
  }

  // Measures only the work: the clock stops before the count is checked and before anything is
  // closed. Without the check, work that ended early would pass for fast work.
  async function timed({ box, line }: Awaited<ReturnType<typeof open>>, work: () => Promise<unknown>): Promise<number> {
    const begin = performance.now();
    await work();
    const time = performance.now() - begin;
    if (box.kept.size < count) throw new Error(`The box has ${box.kept.size} of ${count} notes`);
    line.close();
    box.close();
    return time;
  }

  // Both are open before either is timed, so neither figure contains the connecting.
  const [own, other] = [await open(), await open()];
  const bare = await timed(other, async () => {
    // One request at a time: the next is sent when the one before it has been answered.
    for (const events of packRequests(notes).requests) await other.line.ask({ op: 'retain', events });
  });
  const progress = newProgress(account, own.box.node);
  const run = await timed(own, () =>
    runRecovery({
      progress,
      windows: recoveryWindows(progress, [relay.url], nowSeconds(clock)),
      records: createMemoryRecords(),
      index: createHistoryIndex({ clock, store: createHistoryIndexStore(async () => account) }),
      box: own.line,
      openMessages: createMessageOpener({ account, clock, inbox }).open,
      clock,
      signal: new AbortController().signal,
      onReport() {},
    }),
  );
  pool.close();
  await inbox.close();
  await relay.close();
  return { run, bare };
}
