import * as Y from 'yjs';
import { wipe } from '../../crypto/bytes.ts';
import { messageOf } from '../../message-of.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_SNAPSHOT_KIND } from '../encoding/kinds.ts';
import type { StateVector } from '../encoding/state-vector.ts';
import type { BoardRelays } from '../ports.ts';
import type { ExpectedBoardEvent } from '../wire/check-event.ts';
import type { Checked } from '../wire/checked.ts';
import { fetchSnapshotEnvelope, type TransferNeeds } from './blob.ts';
import { groupSnapshotCandidates, pickSnapshotCandidates, type SnapshotCandidate } from './candidates.ts';
import { checkSnapshotAgainstCuts } from './check-state.ts';
import { checkSnapshotReaderInput, effectiveBounds, type SnapshotReadInput } from './read-input.ts';
import { createRelayPages } from './relay-pages.ts';
import { streamScope } from './stream-parts.ts';
import { createTrustedParts } from './trusted-parts.ts';

/** The connections with which a snapshot is read. `stored` has checked all signatures. */
export type SnapshotReadNeeds = TransferNeeds & Pick<BoardRelays, 'stored'>;

export type SnapshotReadOutcome =
  /** Too few relays or servers answered to know anything. */
  | { readonly status: 'incomplete' }
  | { readonly status: 'none'; readonly tried: readonly FailedSnapshot[] }
  | { readonly status: 'found'; readonly tried: readonly FailedSnapshot[]; readonly snapshot: ReadSnapshot };

type FailedSnapshot = { readonly eventId: string; readonly reason: string };

export type ReadSnapshot = Pick<SnapshotCandidate, 'createdAt' | 'participant' | 'device' | 'svh' | 'dg'> & {
  readonly parts: readonly NostrEvent[];
  /** The envelope of a snapshot that lies on file servers. */
  readonly envelope?: Envelope;
  /** The board in the snapshot. `vector` says how far it goes. */
  readonly state: Uint8Array;
  readonly vector: StateVector;
};

type Envelope = Uint8Array<ArrayBuffer>;

const MOST_TRIED = 3;

/** Finds the newest snapshot of a board that can be trusted, and checks it. Installs nothing. */
export async function readSnapshot(given: SnapshotReadInput, needs: SnapshotReadNeeds): Promise<SnapshotReadOutcome> {
  const input = checkSnapshotReaderInput(given);
  needs.signal?.throwIfAborted();
  const expected = { ...streamScope(input.anchor, BOARD_SNAPSHOT_KIND), now: input.now, isVerified: true };
  try {
    return await search(input, expected, needs);
  } finally {
    wipe(expected.scope.key);
  }
}

async function search(
  input: SnapshotReadInput,
  expected: ExpectedBoardEvent,
  needs: SnapshotReadNeeds,
): Promise<SnapshotReadOutcome> {
  const { keeper, person, relays, counting } = input;
  const { stored, signal } = needs;
  const { epoch } = expected.epoch;
  const bounds = effectiveBounds(input.bounds);
  const trusted = createTrustedParts(expected, [keeper, person], bounds);
  const filter = { kinds: [expected.kind], '#d': [expected.scope.id] };
  const readPage = createRelayPages({ relays, counting, stored, filter, bounds, signal, take: trusted.take });
  const tried: FailedSnapshot[] = [];

  for (;;) {
    const readUntil = await readPage();
    if (readUntil === null || trusted.isOverfull) return { status: 'incomplete' };
    const candidates = groupSnapshotCandidates(trusted.list(), epoch);
    for (const candidate of pickSnapshotCandidates(candidates, [], { epoch, keeper, person })) {
      const { eventId, createdAt, participant, device, svh, dg } = candidate;
      // parts of a newer snapshot may still be on the next page
      if (createdAt <= readUntil || tried.length === MOST_TRIED) break;
      if (tried.some((failed) => failed.eventId === eventId)) continue;
      signal?.throwIfAborted();
      const proved = await prove(candidate, input, expected, needs);
      if (proved.ok) {
        const parts = candidate.parts.map(({ event }) => event);
        const snapshot = { parts, ...proved.value, createdAt, participant, device, svh, dg };
        return { status: 'found', tried, snapshot };
      }
      tried.push({ eventId, reason: proved.reason });
    }
    if (tried.length === MOST_TRIED || readUntil === Number.NEGATIVE_INFINITY) return { status: 'none', tried };
  }
}

async function prove(
  candidate: SnapshotCandidate,
  { servers, frozenCuts, repairCut }: SnapshotReadInput,
  board: ExpectedBoardEvent,
  needs: SnapshotReadNeeds,
): Promise<Checked<Pick<ReadSnapshot, 'envelope' | 'state' | 'vector'>>> {
  const { state, blob } = candidate;
  try {
    const source = blob ? await fetchSnapshotEnvelope(blob, board, servers, needs) : { state };
    const repaired: StateVector = repairCut?.sv ?? new Map();
    const cuts = [...frozenCuts.map(({ sv }) => sv), repaired];
    const document = checkSnapshotAgainstCuts(source.state, candidate, cuts);
    if (!document.ok) return document;
    const vector = Y.decodeStateVector(Y.encodeStateVector(document.value));
    document.value.destroy();
    const isReached = [...repaired].every(([client, clock]) => (vector.get(client) ?? 0) >= clock);
    return isReached ? { ok: true, value: { ...source, vector } } : refused('below the cut being repaired');
  } catch (error) {
    needs.signal?.throwIfAborted();
    return refused(messageOf(error));
  }
}

const refused = (reason: string) => ({ ok: false, reason }) as const;
