/*
 * Keeps the notes of requests about lost devices, from the first try until it is known that one
 * went out. The order is begin, then keepWrap with the sealed request, then confirm. Each step
 * hands back or checks the stored attempt, so a caller with an outdated one is refused instead of
 * overwriting a newer one. All of it runs in the persona's turns on the revocation state, and each
 * write also passes the observation to the storage requests.
 */
import type { NostrEvent } from '../../nostr/event.ts';
import {
  type ConfirmedState,
  InvalidVaultError,
  type PersonaCoordinator,
  type PersonaTransaction,
} from '../custody/types.ts';
import type { VaultContext } from '../vault/record-access.ts';
import { ensure } from './ensure.ts';
import { REVOCATION_REQUEST_LIFETIME } from './fields.ts';
import { readMembershipJournal } from './membership-journal.ts';
import { storeRevocationState, trustedRevocationState } from './observations.ts';
import type { RevocationRequest } from './request.ts';
import type {
  PrivateDestination,
  RevocationAttempt,
  RevocationObservation,
  StandaloneRevocationState,
} from './standalone-state.ts';
import { checkStorageRequestDestination, retainStorageAttempt } from './storage-requests.ts';

/** A lost device, and the requests about it, for the person. */
export type RevocationRecordView = Pick<
  RevocationObservation,
  'operation' | 'sender' | 'keeper' | 'device' | 'sessions' | 'boxes' | 'requestRevision'
> & {
  /** When the device was first seen. Whole seconds, as are all times here. */
  readonly createdAt: number;
  /** Null until it is known that the request went out. */
  readonly sentAt: number | null;
  /**
   * 'none' before the first attempt, 'unconfirmed' once it is noted, 'sent' after confirm. A fresh
   * attempt after a sent one starts at 'unconfirmed' again, and sentAt becomes null with it.
   */
  readonly requestState: 'none' | 'unconfirmed' | 'sent';
  readonly requestExpiration?: number;
};

type BegunRequest = {
  readonly view: RevocationRecordView;
  /** Null when nothing has to go out now. */
  readonly next: { readonly attempt: RevocationAttempt; readonly request: RevocationRequest } | null;
};

/** The notes of requests that go out. Each is noted before: it may arrive although this device never hears of it. */
export interface RequestAttempts {
  records(): Promise<ConfirmedState<readonly RevocationRecordView[]>>;
  /** `revision` is that of the request after which another one is made; null for the first. */
  begin(
    operation: string,
    revision: number | null,
    destination?: PrivateDestination,
  ): Promise<ConfirmedState<BegunRequest>>;
  /** Keeps the sealed request, so that a second try brings the very same one. */
  keepWrap(operation: string, attempt: RevocationAttempt, wrap: NostrEvent): Promise<ConfirmedState<RevocationAttempt>>;
  /**
   * Takes the attempt exactly as it is stored, so after keepWrap it has to be the one that
   * keepWrap returned, with the wrap in it.
   */
  confirm(operation: string, attempt: RevocationAttempt): Promise<ConfirmedState<RevocationRecordView>>;
}

export type AttemptNeeds = {
  readonly coordinator: PersonaCoordinator;
  readonly context: Pick<VaultContext, 'persona' | 'current'>;
  readonly now: () => number;
};

/**
 * `within` may replace the turn that reads and writes go through, so the same steps can work on
 * another journal. By default it is the turn itself.
 */
export function createRequestAttempts(
  { coordinator, context, now }: AttemptNeeds,
  within: (turn: PersonaTransaction) => PersonaTransaction = (turn) => turn,
): RequestAttempts {
  const { persona, current } = context;

  const transact = <T>(work: (state: StandaloneRevocationState, turn: PersonaTransaction) => Promise<T>) =>
    coordinator.transact(
      persona,
      async (whole) => {
        const turn = within(whole);
        const state = await trustedRevocationState(turn, now());
        // One observation of another sender stops the work for all of them, before anything is
        // read out or written. An empty list passes.
        if (state.observations.every(({ sender }) => sender === persona)) return work(state, turn);
        throw new InvalidVaultError('Standalone revocation record binding differs');
      },
      current,
    );

  // Replaces an attempt only if the stored one is still the one that the caller holds. Otherwise
  // `refusal` is raised and nothing is written.
  const change = (operation: string, attempt: RevocationAttempt, next: RevocationAttempt, refusal: string) =>
    transact(async (state, turn) => {
      const observation = findIn(state, operation);
      // Compared as text, so the order of the fields counts as well. Callers should pass on the
      // attempt they were given and not build one anew.
      ensure(JSON.stringify(observation.attempt) === JSON.stringify(attempt), refusal);
      return store(turn, state, { ...observation, attempt: next });
    });

  return {
    records: () => transact(async ({ observations }) => observations.map(viewOf)),

    begin: (operation, revision, destination) =>
      transact(async (state, turn) => {
        const observation = findIn(state, operation);
        await checkStorageRequestDestination(turn, operation, destination);
        const isKeeper = !destination || destination.keeper === observation.keeper;
        ensure(isKeeper, 'The selected keeper does not match this retained request.');
        const { attempt: before, requestRevision } = observation;
        // The caller believes this is the first try, but an attempt is retained. It may continue
        // only towards the same destination, and no new revision is made.
        if (revision === null && before) {
          const isSame = JSON.stringify(before.private) === JSON.stringify(destination);
          ensure(
            isSame,
            'The retained attempt used a different delivery destination. Check its revision before retrying.',
          );
          // The same sealed request goes out again if there is one and it is not confirmed. If it
          // is confirmed, or was never sealed, nothing goes out, and a fresh one needs the current
          // revision.
          return begun(observation, before.wrap && !before.confirmed ? before : null);
        }
        ensure(revision !== null || requestRevision === 0, 'Check the current request before choosing a fresh retry.');
        // To try afresh, the caller names the revision it has seen. If 2 is stored, 2 leads to
        // attempt 3, while 1 is refused because another attempt was begun in between.
        ensure(
          revision === null || revision === requestRevision,
          'The request changed. Check it again before retrying.',
        );

        // The first attempt takes revision 0 to 1. Its times start from checkedAt of the state
        // that was read, and there is no wrap yet: that of an earlier attempt is not carried over.
        const attempt: RevocationAttempt = {
          revision: requestRevision + 1,
          createdAt: state.checkedAt,
          expiration: state.checkedAt + REVOCATION_REQUEST_LIFETIME,
          confirmed: false,
          ...(destination && { private: destination }),
        };
        // Once true it stays true: a later attempt with a private destination does not undo that
        // an earlier one went without.
        const publicAttempted = !destination || observation.publicAttempted === true;
        const next = { ...observation, requestRevision: attempt.revision, publicAttempted, attempt };
        // Stored before the attempt is handed out, so nothing can be sent that is not noted.
        await store(turn, state, next);
        return begun(next, attempt);
      }),

    async keepWrap(operation, attempt, wrap) {
      const refusal = 'The standalone request attempt changed after wrapping. Check its current state.';
      const kept = { ...attempt, wrap };
      const result = await change(operation, attempt, kept, refusal);
      // The change yields a view, but the caller needs the attempt with its wrap in order to
      // confirm it, so the value is exchanged.
      return result.state === 'active' ? { ...result, value: kept } : result;
    },

    confirm(operation, attempt) {
      const refusal = 'The standalone request attempt changed after publication. Check its current state.';
      return change(operation, attempt, { ...attempt, confirmed: true }, refusal);
    },
  };
}

function findIn({ observations }: StandaloneRevocationState, operation: string): RevocationObservation {
  const observation = observations.find((each) => each.operation === operation);
  ensure(observation !== undefined, 'That standalone revocation request is no longer retained.');
  return observation;
}

/**
 * Replaces the one observation of this operation and keeps the order of the others. The journal is
 * read again from the same turn, and the storage requests get the new attempt within it too, so
 * both belong to one transaction.
 */
async function store(
  turn: PersonaTransaction,
  { checkedAt, observations }: StandaloneRevocationState,
  next: RevocationObservation,
): Promise<RevocationRecordView> {
  const replaced = observations.map((each) => (each.operation === next.operation ? next : each));
  await storeRevocationState(turn, await readMembershipJournal(turn), { checkedAt, observations: replaced });
  await retainStorageAttempt(turn, next);
  return viewOf(next);
}

/**
 * The request takes its times from the attempt and not from the clock, so an attempt that is
 * resumed gives the same request.
 */
function begun(observation: RevocationObservation, attempt: RevocationAttempt | null): BegunRequest {
  const view = viewOf(observation);
  if (!attempt) return { view, next: null };
  const { sender, keeper, device, sessions, boxes } = observation;
  const { createdAt, expiration } = attempt;
  return { view, next: { attempt, request: { sender, keeper, device, sessions, boxes, createdAt, expiration } } };
}

function viewOf(observation: RevocationObservation): RevocationRecordView {
  const { operation, sender, keeper, device, sessions, boxes, observedAt, requestRevision, attempt } = observation;
  const state = attempt?.confirmed ? 'sent' : 'unconfirmed';
  // sentAt is the time at which the attempt was made, not the time of its confirmation.
  return {
    operation,
    sender,
    keeper,
    device,
    sessions,
    boxes,
    requestRevision,
    createdAt: observedAt,
    sentAt: attempt?.confirmed ? attempt.createdAt : null,
    requestState: attempt ? state : 'none',
    ...(attempt && { requestExpiration: attempt.expiration }),
  };
}
