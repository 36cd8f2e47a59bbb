import * as Y from 'yjs';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_SNAPSHOT_KIND, MAX_PARTS } from '../encoding/kinds.ts';
import { canonicalStateVector } from '../encoding/state-vector.ts';
import type { BoardRelays } from '../ports.ts';
import { snapshotPayload } from '../wire/build-payloads.ts';
import { splitIntoParts } from '../wire/parts.ts';
import { BOARD, createMember, NOW } from '../wire/wire-fixture.ts';
import type { SnapshotReference } from './blob.ts';
import { documentDigest } from './check-state.ts';
import type { SnapshotReadInput } from './read-input.ts';

export const [RELAY, OTHER] = ['wss://a.example/board/', 'wss://b.example/'] as const;

/** A whole board, with what its snapshot says of it. */
export function stateOf(doc: Y.Doc) {
  const state = Y.encodeStateAsUpdate(doc) as Uint8Array<ArrayBuffer>;
  const vector = Y.decodeStateVector(Y.encodeStateVector(doc));
  return { state, vector, svh: toHex(sha256(canonicalStateVector(doc))), dg: documentDigest(doc) };
}

type BoardState = ReturnType<typeof stateOf>;

/** A small one. */
export function boardCalled(name: string, clientID = 7): BoardState {
  const doc = Object.assign(new Y.Doc(), { clientID });
  doc.getMap('meta').set('name', name);
  return stateOf(doc);
}

/** A member who writes snapshots. */
export async function createAuthor(personByte = 1, deviceByte = 2, epoch = 0) {
  const member = await createMember(epoch, personByte, deviceByte, 'pointer');
  const send = (payload: object, at: number) => member.send(BOARD_SNAPSHOT_KIND, 's', payload, { at });
  return {
    ...member,
    sendInline({ state, svh, dg }: BoardState, at = NOW): readonly NostrEvent[] {
      const sh = toHex(sha256(state));
      const parts = splitIntoParts(state, MAX_PARTS.s);
      return parts.map((part) => send({ ...snapshotPayload(svh, dg), sh, ...part }, at));
    },
    sendReference: ({ svh, dg }: BoardState, { h, n, srv }: SnapshotReference, at = NOW): NostrEvent =>
      send({ ...snapshotPayload(svh, dg), h, n, srv }, at),
  };
}

type Author = Awaited<ReturnType<typeof createAuthor>>;

/** Reads what the keeper wrote. */
export const inputFor = (keeper: Author, changes: Partial<SnapshotReadInput> = {}): SnapshotReadInput => ({
  anchor: {
    boardId: BOARD,
    authority: keeper.person,
    created: NOW,
    firstHeldEpoch: keeper.epoch.epoch,
    currentEpoch: keeper.epoch.epoch,
    epochs: [{ keys: keeper.epoch, winnerId: keeper.cred.id, rekeyCreatedAt: NOW }],
  },
  keeper: keeper.person,
  person: keeper.person,
  relays: [RELAY],
  counting: [RELAY],
  servers: [],
  frozenCuts: [],
  now: NOW + 60,
  ...changes,
});

/** Relays that hold these events, and answer as `BoardRelays` does. Those without a list are away. */
export const storedOn =
  (held: Readonly<Record<string, readonly NostrEvent[] | null>>): BoardRelays['stored'] =>
  async ([filter], onEvent) => {
    const { until = Number.POSITIVE_INFINITY, limit } = filter ?? {};
    for (const [relay, events] of Object.entries(held)) {
      const matching = (events ?? []).filter((event) => event.created_at <= until);
      const page = matching.toSorted((a, b) => b.created_at - a.created_at).slice(0, limit);
      for (const event of page) onEvent(event, relay);
    }
    const queried = Object.keys(held);
    const eosed = queried.filter((relay) => held[relay]);
    return { queried, eosed, unavailable: queried.filter((relay) => !held[relay]) };
  };
