import { expect, test } from 'vitest';
import type { NostrEvent } from '../../nostr/event.ts';
import type { BoardCommand } from '../commands.ts';
import { createBoardReader } from '../document/read-board.ts';
import { runBoardCommand } from '../document/run-command.ts';
import type { BoardSession } from '../ports.ts';
import { receiveUpdateEvent } from '../receive/receive.ts';
import { createOther, createReceiving, RELAY } from '../receive/receive-fixture.ts';
import { documentDigest } from '../snapshot/check-state.ts';
import type { BoardView } from '../view.ts';
import { foldUnsentIds } from './fold.ts';
import { reconcilePeerSnapshot } from './reconcile.ts';
import { createRepairing, snapshotOf } from './repair-fixture.ts';

const OTHER_IDS = Array.from({ length: 31 }, (_, index) => 1000 + index);

function createRandom(seed: number) {
  let state = seed;
  const next = () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return state / 2 ** 31;
  };
  return { next, pick: <T>(list: readonly T[]) => list[Math.floor(next() * list.length)] };
}

type Random = ReturnType<typeof createRandom>;

/** A command that a member might give on a board in this state. */
function chooseCommand(
  { next, pick }: Random,
  { columns, records }: Pick<BoardView, 'columns' | 'records'>,
): BoardCommand {
  const text = next().toString(36).slice(2);
  const column = pick(columns);
  const card = pick(records);
  if (!column || next() < 0.1) return { type: 'addColumn', name: text, options: { id: text } };
  if (!card || next() < 0.2) return { type: 'createRecord', input: { id: text, status: column.id, title: text } };
  const { id } = card;
  const [item] = card.checklist;
  const commands: readonly BoardCommand[] = [
    { type: 'updateRecordFields', id, patch: { title: text } },
    { type: 'updateRecordFields', id, patch: { description: text } },
    { type: 'moveRecord', id, toColumn: column.id, before: null, after: null },
    { type: 'checklistAdd', recordId: id, text },
    { type: item ? 'checklistToggle' : 'checklistDelete', recordId: id, itemId: item?.id ?? text },
    { type: 'deleteRecord', id },
    { type: 'undo' },
    { type: 'redo' },
  ];
  return pick(commands) as BoardCommand;
}

test.each([1, 3, 4, 6, 8])('repairs change nothing of what members see on a board (%i)', async (seed) => {
  const random = createRandom(seed);
  const ann = await createReceiving();
  const ben = await createOther(5);
  const readBens = createBoardReader();
  let { session } = ann;
  const digestOf = ({ turn }: BoardSession) => turn([], async ({ doc }) => documentDigest(doc));
  const attempt = async (run: () => unknown) => {
    // not all that is chosen can be done
    await Promise.resolve()
      .then(run)
      .catch(() => {});
  };

  for (let restart = 0; restart < 4; restart++) {
    for (let step = 0; step < 12; step++) {
      await attempt(() => session.dispatch(chooseCommand(random, session.snapshot())));
      if (restart > 0) continue;
      const sent = ben.board.edits.length;
      await attempt(() => runBoardCommand(ben.board, chooseCommand(random, readBens(ben.board))));
      for (const edit of ben.board.edits.slice(sent)) {
        const [event] = ben.sign(edit) as [NostrEvent];
        await receiveUpdateEvent({ session, clock: ann.clock }, event, { epoch: 0, relay: RELAY });
      }
    }
    await session.close();
    session = await ann.open({ steal: true });
  }
  await session.close();
  await ann.rows(async (rows) => {
    const counters = await rows.get('counters');
    if (counters) await rows.put('counters', { ...counters, countedIdsByEpoch: { 0: OTHER_IDS } });
  });
  session = await ann.open();
  const needs = await createRepairing(ann, session);
  const before = await digestOf(session);
  expect(await foldUnsentIds(needs, ann.member.person)).toBe(true);
  expect(await digestOf(session)).toBe(before);

  // all ids are used up now, so everything is written anew under the last one
  await session.turn([], async ({ counters, save }) =>
    save({ countedIdsByEpoch: { 0: [...OTHER_IDS, counters.k] }, lastIdByEpoch: { 0: counters.k } }),
  );
  const snapshot = await snapshotOf(...ben.board.edits);
  for (let time = 0; time < 2; time++) {
    expect(await reconcilePeerSnapshot(needs, snapshot)).toMatchObject({ waiting: 0, unrestored: 0 });
    expect(await digestOf(session)).toBe(before);
  }
  await session.close();
  const again = await ann.open();
  expect(await digestOf(again)).toBe(before);
  await again.close();
});
