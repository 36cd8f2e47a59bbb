/*
 * Races scripted relays against each other without any connection: a relay's name is its ending,
 * or the failure code it throws. What comes out is the approval or the code of the failure,
 * together with the waits that were stopped on the way.
 */
import { expect, test } from 'vitest';
import type { RelayApproval } from './approval-answer.ts';
import { approvalRelays, waitForAuthResponseOnRelays } from './approval-race.ts';
import { ApprovalFailure, type ApprovalFailureCode } from './approval-wait.ts';

const never = new AbortController().signal;
const approval = { pubkey: 'aa'.repeat(32) } as RelayApproval;

/** Each relay's name says how it ends; one without an end waits until it is stopped. */
async function race(relays: readonly string[], signal = never) {
  const stopped: string[] = [];
  const outcome = waitForAuthResponseOnRelays(relays, signal, async (relay, signal) => {
    if (relay === 'approved') return approval;
    if (relay !== 'silent') throw new ApprovalFailure(relay as ApprovalFailureCode);
    return new Promise((_resolve, reject) => {
      const stop = () => {
        stopped.push(relay);
        reject(new ApprovalFailure('aborted'));
      };
      // A signal that is already aborted fires no further event, so without this check the wait
      // would hang.
      if (signal.aborted) stop();
      signal.addEventListener('abort', stop);
    });
  });
  return { outcome: await outcome.catch((error) => error.code), stopped };
}

test('one decision is enough, and ends the other waits', async () => {
  expect(await race(['relay-error', 'approved', 'silent'])).toEqual({ outcome: approval, stopped: ['silent'] });
  // All three start together. The refusal is settled before the approval, and the first decision
  // stays.
  expect(await race(['silent', 'denied', 'approved'])).toEqual({ outcome: 'denied', stopped: ['silent'] });
});

test('without a decision, the failure that says most is reported', async () => {
  expect(await race(['relay-error', 'expired', 'timeout'])).toEqual({ outcome: 'expired', stopped: [] });
  // The caller's abort outranks the timeout, which would be reported otherwise.
  expect(await race(['silent', 'timeout'], AbortSignal.abort())).toMatchObject({ outcome: 'aborted' });
});

test('three different relays are asked at most', () => {
  // The first two differ only in spaces, case and the last slash, so they count once. The empty
  // one is dropped, and the fourth distinct one is cut off.
  const relays = [' wss://A.example/ ', 'wss://a.example', '', 'wss://b.example', 'wss://c.example', 'wss://d.example'];
  expect(approvalRelays(relays)).toEqual(['wss://A.example/', 'wss://b.example', 'wss://c.example']);
});
