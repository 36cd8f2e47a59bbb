import { expect, test, vi } from 'vitest';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { createRelayPace } from '../relays/budget.ts';
import { A, addColumn, B, createSending } from '../send/send-fixture.ts';
import { NO_OTHER_EPOCHS } from '../session/session-fixture.ts';
import { signState } from '../snapshot/sign-state.ts';
import { type CheckedBoardEvent, checkBoardEvent } from '../wire/check-event.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { createMemberNoteStep } from './own-note.ts';

/** Ann writes on a board with two relays, and her device tells others how it looks there. */
async function createTelling() {
  const sending = await createSending([A, B]);
  const { clock, database, lines, member, relay } = sending;
  const session = await sending.open();
  const sign = vi.fn(async (request: Parameters<typeof signState>[0]) => signState(request));
  const pace = createRelayPace(clock);
  const step = createMemberNoteStep({
    session,
    database,
    clock,
    sign,
    relays: lines,
    epochs: NO_OTHER_EPOCHS,
    pace,
    feed: { isCaughtUp: () => true, catchUp: async () => [], clockSamples: () => [] },
    person: { pubkey: member.person, current: () => true, signal: session.signal, signer: {} as never },
  });
  const { epoch, scope } = member;
  const expected = { kind: BOARD_UPDATE_KIND, boardId: BOARD, epoch, scope, now: Number.MAX_SAFE_INTEGER } as const;
  const isNote = (checked: CheckedBoardEvent) => checked.status === 'accepted' && checked.type === 'm';
  const notesOn = (address: string) =>
    [...relay(address).held.values()].filter((event) => isNote(checkBoardEvent(event, expected)));
  return { ...sending, session, sign, notesOn, sender: sending.start(session, { pace, afterwards: [step] }) };
}

test('each relay gets a note when the device has come to the board, and again when that has changed', async () => {
  const { session, clock, until, notesOn, sign } = await createTelling();
  await until(() => notesOn(A).length === 1 && notesOn(B).length === 1);
  await addColumn(session, 'Next');
  await clock.pass(3_500_000);
  expect(notesOn(A)).toHaveLength(1);
  await until(() => notesOn(A).length === 2 && notesOn(B).length === 2, 300_000, 1000);
  await clock.pass(7_200_000);
  expect(sign).toHaveBeenCalledTimes(2);
});

test('a device that tells of each edit goes on writing as quickly as before', async () => {
  const { session, until, notesOn, isAllSent } = await createTelling();
  for (let hour = 1; hour <= 4; hour++) {
    await until(() => notesOn(A).length === hour, 7_200_000, 60_000);
    await addColumn(session, `${hour}`);
    await until(isAllSent, 1_000);
  }
});

test('edits go on while a relay hangs, which gets the note later', async () => {
  const { session, relay, until, notesOn } = await createTelling();
  relay(B).answer = () => 'hangs';
  await until(() => notesOn(A).length === 1);
  await addColumn(session, 'Next');
  await until(() => relay(A).held.size === 2, 3_000);
  relay(B).answer = () => 'returned';
  await until(() => notesOn(B).length === 1, 120_000);
});
