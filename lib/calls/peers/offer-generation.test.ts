/*
 * Puts a table of signals to decideOfferGeneration and compares its answers with the expected
 * actions. Every standing connection here has number 3, so signals with 1 or 2 are behind it, 3 is
 * level and 5 is ahead. Each row is decided twice, as the polite and as the impolite side, with no
 * engine or clock involved.
 */
import { expect, test } from 'vitest';
import type { CallSignal } from '../signals/call-signal.ts';
import { decideOfferGeneration } from './offer-generation.ts';

const [OWN, FAR, OTHER, KNOWN] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(16)) as [
  string,
  string,
  string,
  string,
];
/**
 * Has every field that isOpeningOffer asks for, and no `peerConn`, because a level offer that
 * names one is taken as meant for another connection and ignored.
 */
const opening = (gen: number, conn = OTHER): CallSignal => ({
  type: 'offer',
  sdp: 'v=0',
  gen,
  conn,
  seq: 1,
  slots: new Map(),
});
const ice = (gen: number, conn: string, peerConn?: string): CallSignal => ({ type: 'ice', gen, conn, peerConn });

const open = { gen: 3, conn: OWN, peerConn: null, isConnected: false };
const connected = { gen: 3, conn: OWN, peerConn: FAR, isConnected: true };
/**
 * Keeps `peerConn`, which tells a connection that was answered and then lost from `open`, which
 * nobody has answered yet.
 */
const broken = { ...connected, isConnected: false };

// The two columns differ only where both sides begin at 3: the polite side adopts the other offer,
// the impolite one reminds the far side of its own.
test.each([
  // what happens, the signal, the present connection, and the actions of the polite and the impolite side
  ['begins', opening(1), null, 'adopt', 'adopt'],
  ['is no beginning', ice(1, FAR), null, 'ignore', 'ignore'],
  ['is a late copy', opening(2, KNOWN), connected, 'receive', 'receive'],
  ['comes from a far side that counts from the start again', opening(2), connected, 'open-next', 'open-next'],
  ['does so, and its offer is still to come', ice(2, OTHER), connected, 'ignore', 'ignore'],
  ['does so, while nobody has answered', opening(2), open, 'remind', 'remind'],
  ['is newer', opening(5), connected, 'adopt', 'adopt'],
  ['belongs to something newer, of which the offer is still to come', ice(5, FAR), connected, 'ignore', 'ignore'],
  ['says that there is something newer', { type: 'sync', gen: 5 }, open, 'catch-up', 'catch-up'],
  ['says so, while the old one works', { type: 'sync', gen: 5 }, connected, 'ignore', 'ignore'],
  ['says so, after the old one has broken', { type: 'sync', gen: 5 }, broken, 'catch-up', 'catch-up'],
  ['begins as well', opening(3), open, 'adopt', 'remind'],
  ['was said before the far side gave way', ice(3, OTHER), open, 'ignore', 'ignore'],
  ['answers', ice(3, FAR, OWN), open, 'receive', 'receive'],
  ['goes on', ice(3, FAR, OWN), connected, 'receive', 'receive'],
  ['comes from a far side that was started anew', opening(3), connected, 'open-next', 'open-next'],
  ['is a late copy of what gave way', opening(3, KNOWN), connected, 'ignore', 'ignore'],
  ['answers a second time', ice(3, OTHER, OWN), connected, 'ignore', 'ignore'],
  ['answers in place of a connection that is gone', ice(3, OTHER, OWN), broken, 'open-next', 'open-next'],
  ['is meant for an earlier connection', ice(3, OTHER, OTHER), connected, 'ignore', 'ignore'],
] as const)('a signal that %s', (_, signal, standing, polite, impolite) => {
  // A sync has no `conn` and so counts as not known.
  const isKnown = (signal as CallSignal).conn === KNOWN;
  const decide = (polite: boolean) => decideOfferGeneration(signal, { standing, polite, isKnown });
  expect([decide(true), decide(false)]).toEqual([polite, impolite]);
});
