/*
 * Drives one wait for an approval by hand, with a fake clock, scripted sockets and a page whose
 * visibility can be switched. A test plays the relay: it opens the latest socket, speaks on it or
 * cuts it, lets time pass, and then looks at what was sent, how many sockets were opened and how
 * the wait ended. Helpers look at the latest socket alone, so their results start afresh after a
 * reconnect.
 */
import { expect, test } from 'vitest';
import { fromHex } from '../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../lib/flow/clock.ts';
import type { NostrEvent } from '../../lib/nostr/event.ts';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { scriptedSockets } from '../../testing/scripted-socket.ts';
import { type ApprovalWait, waitForAuthResponse } from './approval-wait.ts';
import { PUBKEY_1, SECRET_1 } from './login-fixture.ts';
import { answerRequest } from './signer-app-fixture.ts';

const sessionKey = new Uint8Array(32).fill(7);

function wait(changes: Partial<ApprovalWait> = {}, page = true) {
  const clock = createFakeClock();
  const document = Object.assign(new EventTarget(), { visibilityState: 'visible' as DocumentVisibilityState });
  const { opened, openSocket } = scriptedSockets();
  const left = new AbortController();
  const request = {
    requestId: 'ab'.repeat(32),
    sessionKey,
    origin: 'https://app.example',
    issuedAt: nowSeconds(clock),
    relayUrl: 'wss://r.example',
    signal: left.signal,
    ...changes,
  };
  const approval = waitForAuthResponse(request, { clock, openSocket, page: page ? document : null });
  // Some tests await the failure only after more steps; this keeps it from being reported as
  // unhandled until then.
  approval.catch(() => {});
  const show = (visibilityState: DocumentVisibilityState) => {
    document.visibilityState = visibilityState;
    document.dispatchEvent(new Event('visibilitychange'));
  };
  const latest = () => opened.at(-1) as (typeof opened)[number];
  const asked = () => latest().sent.filter(([type]) => type === 'REQ');
  const approve = () => {
    const { requestId: challenge, origin } = request;
    const query = new URLSearchParams({ challenge, origin, sessionPubkey: publicKeyOf(sessionKey) });
    const answer = { secretKey: fromHex(SECRET_1), now: nowSeconds(clock) };
    // The answer goes to the subscription asked for last, so a request has to be on the latest
    // socket before this is called.
    latest().say('EVENT', asked().at(-1)?.[1], answerRequest(`https://signer.example/?${query}`, answer));
  };
  return { approval, clock, opened, latest, asked, approve, show, left };
}

test('the approval arrives although the person was away, and the connection with them', async () => {
  const { approval, clock, opened, latest, asked, approve, show } = wait({ since: 5 });
  latest().open();
  // A given `since` is used as it is. The 60 seconds of slack are taken off only when it is
  // derived from the time of the request.
  const filter = { kinds: [1059], '#p': [publicKeyOf(sessionKey)], since: 5 };
  expect(asked()).toMatchObject([['REQ', expect.any(String), filter]]);

  latest().cut();
  // On a visible page a lost connection is dialled again after one second.
  await clock.pass(1000);
  expect(opened).toHaveLength(2);

  // While hidden, a loss starts no retry, so the count stays at two until the page is seen again,
  // which dials at once.
  show('hidden');
  latest().cut();
  await clock.pass(10_000);
  expect(opened).toHaveLength(2);
  show('visible');
  latest().open();
  // The relay may have lost the request without closing the connection.
  show('visible');
  // Both requests are on the third socket: one from its opening, one from the page being seen
  // while it was open.
  expect(asked()).toHaveLength(2);

  approve();
  expect(await approval).toMatchObject({ pubkey: PUBKEY_1 });
  expect(latest().readyState).toBe(3);
});

test('a relay that gives such answers only to whom it knows meets the key of the request', async () => {
  const { approval, clock, opened, latest, asked, approve } = wait();
  latest().open();
  latest().say('AUTH', 'c1');
  // This reason does not end the wait. It closes the plain connection and dials a second one that
  // authenticates first.
  latest().say('CLOSED', asked()[0]?.[1], 'auth-required: who is there?');
  const identify = async () => {
    latest().open();
    latest().say('AUTH', 'c2');
    await clock.pass(0);
    const [[, event]] = latest().all('AUTH') as [[string, NostrEvent]];
    expect(event).toMatchObject({ kind: 22242, pubkey: publicKeyOf(sessionKey) });
    return event.id;
  };
  const id = await identify();
  // The request is held back until the relay has accepted the key.
  expect(asked()).toEqual([]);
  latest().say('OK', id, true, '');
  latest().cut();
  await clock.pass(1000);
  // it stalls for a while
  await clock.pass(8000);
  latest().say('OK', await identify(), true, '');
  // The plain socket, the authenticated one that was cut, the one that never opened and was given
  // up, and the one that delivers. Redials keep authenticating once the relay has asked for it.
  expect(opened).toHaveLength(4);
  approve();
  expect(await approval).toMatchObject({ pubkey: PUBKEY_1 });
});

test('it ends for a reason that can be told', async () => {
  const refused = wait();
  refused.latest().open();
  refused.latest().say('CLOSED', refused.asked()[0]?.[1], 'blocked:\u0007 no');
  await expect(refused.approval).rejects.toMatchObject({ code: 'relay-refused', reason: 'blocked: no' });

  const unknown = wait();
  unknown.latest().open();
  unknown.latest().say('CLOSED', unknown.asked()[0]?.[1], 'auth-required: who is there?');
  unknown.latest().open();
  unknown.latest().say('AUTH', 'c1');
  await unknown.clock.pass(0);
  // No request went out before the authentication, so the first message sent on this socket is the
  // signed event that the relay now turns down.
  unknown.latest().say('OK', unknown.latest().sent[0]?.[1].id, false, 'restricted: members only');
  const reason = 'Relay refused this authentication key';
  await expect(unknown.approval).rejects.toMatchObject({ code: 'relay-refused', reason });

  const left = wait();
  left.left.abort();
  await expect(left.approval).rejects.toMatchObject({ code: 'aborted' });

  const outsideAPage = wait({}, false);
  // The socket is cut before it ever opened, which is told as `relay-error` and not as
  // `relay-closed`.
  outsideAPage.latest().cut();
  await expect(outsideAPage.approval).rejects.toMatchObject({ code: 'relay-error' });

  await expect(wait({ relayUrl: 'ws://relay.example' }).approval).rejects.toThrow('invalid-relay-url');
});

test('it lasts as long as the request, and a short while at least', async () => {
  // Of the 300 seconds 298 are gone. The 2 that remain are raised to the shortest wait of 5, and
  // by then the request has expired.
  const late = wait({ issuedAt: nowSeconds(createFakeClock()) - 298 });
  late.latest().open();
  await late.clock.pass(4_999);
  expect(late.latest().readyState).toBe(1);
  await late.clock.pass(1);
  await expect(late.approval).rejects.toMatchObject({ code: 'expired' });

  // The request itself would last 300 seconds, so running out after 10 is a timeout and not an
  // expiry.
  const impatient = wait({ timeoutMs: 10_000 });
  await impatient.clock.pass(10_000);
  await expect(impatient.approval).rejects.toMatchObject({ code: 'timeout' });

  // Without an issue time there is no expiry, so the wait may outlast the usual 300 seconds. 400
  // is still below the cap of 600.
  const ofUnknownAge = wait({ issuedAt: undefined, timeoutMs: 400_000 });
  await ofUnknownAge.clock.pass(400_000);
  await expect(ofUnknownAge.approval).rejects.toMatchObject({ code: 'timeout' });
});
