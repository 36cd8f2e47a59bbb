/*
 * Runs the follower against an in-memory relay and checks which rekeys it hands to `onTransition`,
 * and in what order. `createBoard` plays the owner: its `onTransition` writes the winners and keys
 * that the follower reads back through `epochKeys` and `winningRekeyId`, so a later step or a
 * second follower builds on what an earlier one stored. Tests make rekeys with `step`, publish
 * them, and then either wait for live delivery after `start` or call `catchUp`. Where a test needs
 * something to happen in the middle of a pass, it replaces one of these callbacks.
 */
import { expect, test } from 'vitest';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { StoredQuery } from '../events/stored-query.ts';
import { deriveEpoch, type EpochKey } from '../room-keys.ts';
import { EpochFollower, type EpochFollowerNeeds, type EpochTransition } from './epoch-follower.ts';
import { authority, authorityKeys, roomId, roomSecret } from './epochs-fixture.ts';
import { encodeRekeyEvent, generateEpochSecret } from './rekey-writer.ts';

const now = 1_800_000_000;
const source = 'wss://memory.example/';

type Step = { readonly event: NostrEvent; readonly next: EpochKey };

/** A board on one relay, and a device that stores its epochs as the follower's owner should. */
function createBoard() {
  const relay = createMemoryRelay();
  const transport = relay.connect();
  // Next secrets by rekey id. The rekeys are written with no recipients, so `openSecret` takes the
  // secret from here.
  const secrets = new Map<string, Uint8Array>();
  const keys = new Map([[0, deriveEpoch({ secret: roomSecret, epoch: 0 })]]);
  const winners = new Map<number, string>();
  const transitions: EpochTransition[] = [];

  const query: StoredQuery = (filters, onEvent) =>
    new Promise((resolve) => {
      // `end` is used inside the callback that `subscribe` receives, so that callback must not run
      // before `subscribe` has returned.
      const end = transport.subscribe(filters, onEvent, () => {
        end();
        resolve({ queried: [source], eosed: [source], unavailable: [] });
      });
    });

  return {
    keys,
    winners,
    transitions,
    query,
    publish: (...steps: readonly Step[]) => Promise.all(steps.map(({ event }) => transport.publish(event))),
    /** A rekey that ends the given epoch. */
    step({ epoch, key }: EpochKey): Step {
      const next = { epoch: epoch + 1, secret: generateEpochSecret() };
      const common = { roomId, authoritySk: authorityKeys.secretKey, recipients: [], removed: [], now };
      const event = encodeRekeyEvent({ ...common, current: { epoch, key }, next });
      secrets.set(event.id, next.secret);
      return { event, next: deriveEpoch(next) };
    },
    follow(needs: Partial<EpochFollowerNeeds> = {}) {
      return new EpochFollower({
        roomId,
        authority,
        initial: { epoch: 0 },
        transport,
        query,
        // Read from the maps on each call, so a test can change what the owner has stored while a
        // follower exists.
        epochKeys: (epoch) => keys.get(epoch),
        winningRekeyId: (epoch) => winners.get(epoch),
        openSecret: async ({ id }) => secrets.get(id),
        onTransition(transition) {
          const { event, notice } = transition;
          transitions.push(transition);
          winners.set(notice.epoch, event.id);
          // Without a secret no key is stored, and then the follower has no parent key for the
          // epoch after this one.
          if (notice.secret) keys.set(notice.epoch, deriveEpoch({ epoch: notice.epoch, secret: notice.secret }));
        },
        ...needs,
      });
    },
  };
}

type Board = ReturnType<typeof createBoard>;

const epochZero = (board: Board) => board.keys.get(0) as EpochKey;
/**
 * Both rekeys end the same epoch, each with its own secret. Sorting them by id tells the test in
 * advance that the first one must win.
 */
const rivals = (board: Board, parent: EpochKey): readonly [lower: Step, higher: Step] => {
  const [a, b] = [board.step(parent), board.step(parent)];
  return a.event.id < b.event.id ? [a, b] : [b, a];
};

test('of two rekeys for one epoch the same one wins on every device, whichever arrived first', async () => {
  const board = createBoard();
  const { transitions } = board;
  const [lower, higher] = rivals(board, epochZero(board));
  const [afterLower, afterHigher] = [board.step(lower.next), board.step(higher.next)];
  const follower = board.follow();
  follower.start();
  await board.publish(higher, afterHigher);
  // The branch of the higher id must be entered completely before the lower one is published. If
  // both were there at once, the follower would pick the lower directly and there would be nothing
  // to replace.
  await expect.poll(() => transitions.length).toBe(2);
  await board.publish(lower, afterLower);
  await expect.poll(() => transitions.length).toBe(4);

  expect(transitions.map(({ kind, event }) => [kind, event.id])).toEqual([
    ['advance', higher.event.id],
    ['advance', afterHigher.event.id],
    ['replace', lower.event.id],
    ['advance', afterLower.event.id],
  ]);
  // The replaced rekey opened epoch 1, so its parent is epoch 0 and everything from 1 + 1 = 2 on
  // is invalid. The key of epoch 2 is then overwritten by the one from the lower branch.
  expect(transitions[2]).toMatchObject({ previousWinnerId: higher.event.id, invalidateFromEpoch: 2, parentEpoch: 0 });
  expect(board.keys.get(2)).toEqual(afterLower.next);

  follower.close();
  // Empties the array that the board also writes to. With the winners cleared too, the new
  // follower starts at epoch 0 with all four rekeys stored, and never passes through the higher
  // branch.
  transitions.length = 0;
  board.winners.clear();
  await board.follow().catchUp();
  expect(transitions.map(({ event }) => event.id)).toEqual([lower.event.id, afterLower.event.id]);
});

test('a board may have any number of earlier rekeys', async () => {
  const board = createBoard();
  const history: Step[] = [];
  // Each step continues from the one before, so this makes 300 rekeys, which open epochs 1 to 300.
  for (let parent = epochZero(board); parent.epoch < 300; parent = (history.at(-1) as Step).next) {
    history.push(board.step(parent));
  }
  const last = history.at(-1) as Step;
  const next = board.step(last.next);
  await board.publish(...history, next);

  const initial = { epoch: 300, winningRekeyId: last.event.id };
  // Only the key of epoch 300 is left. Rekeys for epochs 1 to 299 are dropped because their parent
  // keys are missing, and the one for 300 because its id is not lower than the winner's. Only the
  // rekey for 301 counts.
  board.keys.clear();
  board.keys.set(300, last.next);
  await board.follow({ initial }).catchUp();
  expect(board.transitions.map(({ event }) => event.id)).toEqual([next.event.id]);

  // the same for a device that was online all the time
  for (const { event, next } of history) {
    // Now the parent keys exist, so the old rekeys are dropped for the other reason: each one is
    // itself the stored winner of its epoch. The new follower begins at 300 again and reports the
    // same next rekey a second time.
    board.keys.set(next.epoch, next);
    board.winners.set(next.epoch, event.id);
  }
  await board.follow({ initial }).catchUp();
  expect(board.transitions).toHaveLength(2);
});

test('rekeys that arrive while a secret is being opened are considered before the decision', async () => {
  const board = createBoard();
  const [lower, higher] = rivals(board, epochZero(board));
  await board.publish(higher);
  const opened: string[] = [];
  const follower = board.follow({
    async openSecret({ id }) {
      opened.push(id);
      // Published only on the first call, or each pass would bring more news. The live
      // subscription hears it, so the pass is repeated before `onTransition` is called for the
      // higher rekey. That needs `start` before `catchUp`.
      if (opened.length === 1) await board.publish(lower);
      return generateEpochSecret();
    },
  });
  follower.start();
  await follower.catchUp();
  expect(opened).toEqual([higher.event.id, lower.event.id]);
  expect(board.transitions.map(({ event }) => event.id)).toEqual([lower.event.id]);
  follower.close();
});

test('does not advance after an incomplete answer, and tries again after a failure', async () => {
  const board = createBoard();
  // The second rekey opens epoch 5. After epoch 1 the follower expects 2, so it stops at the gap
  // and `catchUp` still resolves.
  const [first, beyondGap] = [board.step(epochZero(board)), board.step({ epoch: 4, id: '', key: roomSecret })];
  await board.publish(first, beyondGap);
  // Source `b` was queried but is neither in `eosed` nor in `unavailable`, so the answer is
  // rejected before any rekey is considered.
  const partial = board.follow({ query: async () => ({ queried: [source, 'b'], eosed: [source], unavailable: [] }) });
  await expect(partial.catchUp()).rejects.toThrow('stored query did not report every queried source exactly once');

  let isFull = true;
  const follower = board.follow({
    onTransition: ({ notice }) => {
      // The follower enters an epoch only after `onTransition` has succeeded. It therefore stays
      // at epoch 0, and the next `catchUp` queries again and offers the same rekey.
      if (isFull) throw new Error('storage is full');
      board.keys.set(notice.epoch, first.next);
    },
  });
  await expect(follower.catchUp()).rejects.toThrow('storage is full');
  isFull = false;
  await follower.catchUp();
  expect(board.keys.get(1)).toEqual(first.next);
});

test('reports and starts nothing after it was closed', async () => {
  const board = createBoard();
  await board.publish(board.step(epochZero(board)));
  const follower = board.follow({
    async openSecret() {
      // Closing aborts the signal that is checked right after `openSecret`, so the opened secret
      // never reaches `onTransition`.
      follower.close();
      return generateEpochSecret();
    },
  });
  await expect(follower.catchUp()).rejects.toThrow('epoch follower cancelled');
  await expect(follower.catchUp()).rejects.toThrow('epoch follower is closed');
  expect(() => follower.start()).toThrow('epoch follower is closed');
  expect(board.transitions).toEqual([]);
});

test('rekeys that were too many to hold are caught up on only when every relay has answered completely', async () => {
  const board = createBoard();
  // All 258 are rivals for epoch 1. The lowest is published first and wins, so none of the other
  // 257 may replace it.
  const steps = Array.from({ length: 258 }, () => board.step(epochZero(board)));
  const [lowest, ...others] = steps.sort((a, b) => (a.event.id < b.event.id ? -1 : 1));
  let unavailable = ['wss://away.example/'];
  const follower = board.follow({
    query: async (filters, onEvent) => {
      const { queried } = await board.query(filters, onEvent);
      return { queried: [...queried, ...unavailable], eosed: queried, unavailable };
    },
    async onTransition({ event }) {
      board.winners.set(1, event.id);
      // They must arrive while the transition is still pending. The follower is at epoch 0 until
      // this resolves, so rekeys for epoch 1 still count and fill up the live candidates.
      // Afterwards they would be dropped at once for their higher ids.
      await board.publish(...others);
    },
  });
  await board.publish(lowest as Step);
  follower.start();
  // The absent relay does not stop the first pass, because nothing had been missed yet. After the
  // overflow it does, since the missed rekeys might not be in the stored answer.
  await expect(follower.catchUp()).rejects.toThrow('live rekey overflow needs a complete stored refetch');
  unavailable = [];
  await follower.catchUp();
  expect(board.winners.get(1)).toBe(lowest?.event.id);
  follower.close();
});
