/*
 * Builds a keeper's inbox with one approved request, whose one grant has ended as `no-live`. The
 * request's derived name goes on into the name of the removal, and the grant's reference links the
 * approval to its outcome. Times count on from `T`: received at 10, approved at 50, grant run out
 * at 60, outcome at 90, inbox checked at 100.
 */
import { keeperRemovalId, removalGrantReference, standaloneRevocationId } from './bindings.ts';
import type { KeeperInboxState } from './keeper-inbox.ts';
import { ann, box, id, kay, lostDevice, memberWith, node, T, WEEK } from './revocation-fixture.ts';

/**
 * Derived, not written out: a change of sender, keeper or device has to change the prompt's name
 * and, through `keeperRemovalId`, that of its removal.
 */
const operation = standaloneRevocationId(ann, kay, lostDevice);
/**
 * Lacks its times, which the prompt adds. `sessions` and the approved room both name `id(41)`.
 */
const request = { sender: ann, keeper: kay, device: lostDevice, sessions: [id(41)], boxes: [node] };
const grantId = 'cd'.repeat(16);
/**
 * The grant, its outcome and the evidence all hold this, as they speak of the same grant.
 */
const reference = removalGrantReference(node, grantId);

/** Kay has agreed to take Ann's lost device out of one group. The device's leave to use the home server had run out by then. */
export const agreedInbox: KeeperInboxState = {
  keeper: kay,
  checkedAt: T + 100,
  seen: [{ id: id(10), receivedAt: T + 10 }],
  prompts: [
    {
      operation,
      receivedAt: T + 10,
      request: { ...request, createdAt: T, expiration: T + WEEK },
      state: 'approved',
      approval: {
        approvedAt: T + 50,
        grants: [
          {
            node,
            box,
            grantId,
            reference,
            active: id(11),
            revocation: id(12),
            rooms: [{ leaf: id(5), name: 'Garden', session: id(41) }],
            expiration: T + 60,
          },
        ],
        rooms: [
          {
            session: id(41),
            name: 'Garden',
            rendezvousKey: id(13),
            operation: keeperRemovalId(operation, id(41), id(5)),
            action: 'remove',
            member: memberWith(),
          },
        ],
      },
      grantOutcomes: [
        {
          node,
          reference,
          at: T + 90,
          outcome: 'no-live',
          recordDigest: id(14),
          evidence: {
            node,
            reference,
            installation: id(15),
            expiration: T + 60,
            boxTime: T + 70,
            phoneTime: T + 80,
            observedAt: T + 80,
            binding: { persona: kay, principal: 'https://quendle.example', generation: 1, revision: '1' },
          },
        },
      ],
    },
  ],
  scan: { cursors: [{ relay: 'wss://relay.example/', until: T }], lastPageAt: T, nextRelay: null },
  privateScan: { cursors: [{ ...box, keeper: kay, until: T }], lastPageAt: null },
  directory: { at: T, complete: true, relays: ['wss://relay.example/'] },
  attempts: [T, T, T + 1],
  promptAfter: [{ sender: ann, until: T + 3700 }],
};
