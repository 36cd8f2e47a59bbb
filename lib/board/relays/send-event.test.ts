import { expect, test } from 'vitest';
import { signEvent } from '../../nostr/event.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { A, scriptedRelays } from './relays-fixture.ts';

const ann = new Uint8Array(32).fill(1);
const event = signEvent({ kind: BOARD_UPDATE_KIND, created_at: 1_767_225_600, tags: [], content: 'edit' }, ann);

/** Sends the event to a relay that says so to it, and then gives these to each question for it. */
const send = (ok: readonly unknown[], ...answers: readonly (readonly unknown[])[]) => sendLater(0, ok, answers);

/** The same, so many seconds after the event was signed. */
async function sendLater(seconds: number, ok: readonly unknown[], answers: readonly (readonly unknown[])[] = []) {
  const { clock, relays, latest, opened } = scriptedRelays();
  clock.setBack(clock.nowMs() - (event.created_at + seconds) * 1000);
  relays.live([{ kinds: [BOARD_UPDATE_KIND] }], { event() {}, line() {} });
  const sent = relays.publish(A, event);
  latest().open();
  latest().say('EOSE', latest().request);
  await clock.pass(0);
  if (ok.length > 0) latest().say('OK', event.id, ...ok);
  for (const events of answers) {
    await clock.pass(ok.length > 0 ? 1_000 : 5_000);
    const question = latest().request;
    for (const each of events) latest().say('EVENT', question, each);
    latest().say('EOSE', question);
  }
  await clock.pass(15_000);
  return { outcome: await sent, lines: opened.length, questions: latest().all('REQ').length - 1 };
}

test.each([
  { what: 'taken and given back', ok: [true, ''], answers: [[event]], status: 'returned', questions: 1 },
  { what: 'given back only after a moment', ok: [true, ''], answers: [[], [event]], status: 'returned', questions: 2 },
  { what: 'never given back', ok: [true, ''], answers: [[], []], status: 'unavailable', questions: 2 },
  {
    what: 'given back forged',
    ok: [true, ''],
    answers: [[{ ...event, sig: '00'.repeat(64) }], []],
    status: 'unavailable',
  },
  { what: 'not confirmed, but given back', ok: [], answers: [[event]], status: 'returned', questions: 1 },
  { what: 'answered by nothing at all', ok: [], answers: [], status: 'unavailable', questions: 1 },
])('an event that is $what is $status, and the connection goes on', async ({ ok, answers, status, questions = 2 }) => {
  expect(await send(ok, ...answers)).toEqual({ outcome: { status }, lines: 1, questions });
});

test.each([
  ['rate-limited: slow down', true],
  ['error: disk is full', true],
  ['blocked: not here', false],
])('a relay that says "%s" may be tried again: %s', async (reason, retryable) => {
  expect((await send([false, reason])).outcome).toEqual({ status: 'refused', retryable, reason });
});

test.each([
  ['invalid: created_at is too far in the future', 0, true],
  ['invalid: created_at is too old', 2 * 24 * 60 * 60, false],
])(
  'a relay that says "%s" of an event signed %i seconds ago may be tried again: %s',
  async (reason, age, retryable) => {
    expect((await sendLater(age, [false, reason])).outcome).toEqual({ status: 'refused', retryable, reason });
  },
);

test('nothing is sent to a relay that is not the board’s, or for a person who has signed out', async () => {
  const { relays, opened } = scriptedRelays();
  await expect(relays.publish('wss://a.example/board', event)).rejects.toThrow('Invalid publication relay');
  await expect(relays.publish(A, event, AbortSignal.abort(new Error('gone')))).rejects.toThrow('gone');
  expect(opened).toEqual([]);
});
