/*
 * Holds a revocation request and the identifiers around it to fixed digests, and checks which
 * malformed requests are turned away. One well-formed request serves both tests: the first hashes
 * it as a rumor, the second lays a single change over it. The digests are written out rather than
 * computed, so a change to a label, a tag or the order of tags shows up as a failure.
 */
import { expect, test } from 'vitest';
import { grantScope, keeperRemovalId, memberGrantReference, standaloneRevocationId } from './bindings.ts';
import { buildRevocationRumor, checkRevocationRequest, type RevocationRequest } from './request.ts';
import { ann, id, kay, lostDevice, node, T, WEEK } from './revocation-fixture.ts';

const operation = standaloneRevocationId(ann, kay, lostDevice);
const request: RevocationRequest = {
  sender: ann,
  keeper: kay,
  device: lostDevice,
  sessions: [id(41)],
  boxes: [node],
  createdAt: T,
  expiration: T + WEEK,
};

test('requests, removals and grants are named as every other program names them', () => {
  expect([
    operation,
    keeperRemovalId(operation, id(41), id(5)),
    memberGrantReference(node, lostDevice),
    grantScope(lostDevice),
    buildRevocationRumor(request).id,
  ]).toEqual([
    'ab0f41e9123f87677924ef529ce9d95a4d81ea8550380affd83bc44ec7eab87a',
    'f17b175c7790a3ace763c658e2ea59bda2c3aa99b5bd66817e25940964fc0c5c',
    '231b048517ce814e41fba000ad4cd60be8b747fc44e4b189326a60e3617be45d',
    '343af502d07f261e903e740fda4c70ca1bfebcc6c4066113b528af98d11294e8',
    '338699de06fbb9820b2ebea13c99db339c4771fb915be5865ffe7987e3cb3e5b',
  ]);
  expect(() => standaloneRevocationId(ann, kay, 'ab')).toThrow('Invalid standalone revocation binding.');
});

// The first two rows stand at the edges of the allowed span: one second past the week, and a span
// of zero.
test.each<[string, object]>([
  ['runs for more than a week', { expiration: T + WEEK + 1 }],
  ['ends as it begins', { expiration: T }],
  ['asks the person themselves', { keeper: ann }],
  ['names a group twice', { sessions: [id(41), id(41)] }],
  ['names no home box', { boxes: [] }],
  ['says more than it should', { note: 'lost on the train' }],
])('a request is refused that %s', (_, change) => {
  // The unchanged request passes first, so a refusal below can only come from the change.
  expect(checkRevocationRequest(request)).toEqual(request);
  expect(() => checkRevocationRequest({ ...request, ...change })).toThrow('Invalid QMLS revocation request.');
});
