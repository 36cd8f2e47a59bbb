import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { EpochKey } from '../../session/kit.ts';
import { encodeCanonicalStateVector } from '../encoding/state-vector.ts';
import { resolveRecords, verifyRecord } from '../record/evidence.ts';
import { firstFreeCounter } from '../store/last-counter.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { HeldRecord, KeeperRow, ReceiverAnchor, RecordsRow } from '../store/row-types.ts';
import type { StoreName } from '../store/schema.ts';
import { lockName } from './board-session.ts';
import { FIRST_COUNTERS } from './fence.ts';

/** A board in its first epoch: somebody has come into it by a link, or has made it here. */
export type EnteredBoard = {
  readonly boardId: string;
  readonly person: string;
  readonly device: string;
  readonly authority: string;
  /** When the board was made, in seconds. */
  readonly created: number;
  readonly keys: EpochKey;
  /** What `keys` come from. It goes into the person's saved list. */
  readonly secret: Uint8Array;
  readonly welcomeId: string;
  /** All that relays hold of the epoch, with signatures that were checked. */
  readonly records: readonly HeldRecord[];
  readonly credential: NostrEvent;
  readonly certificate: NostrEvent;
  /** Only where the board was made. */
  readonly keeper?: Omit<KeeperRow, 'boardId'>;
};

type InstallNeeds = { readonly database: PlosketDatabase; readonly lock: Lock; readonly clock: Clock };

const INSTALL_STORES = [
  'boards',
  'certs',
  'counters',
  'device',
  'docState',
  'entered',
  'epochs',
  'keeper',
  'records',
  'relays',
] as const satisfies readonly StoreName[];

const GENERATION = 1;
/** The first edit of a new board is what it begins with. One without content has it all the same. */
const SEED = 1;

/** Writes down a board without anything on it. Its edits come like all others, over the relays. */
export async function installBoard({ database, lock, clock }: InstallNeeds, entered: EnteredBoard): Promise<void> {
  const { boardId, person, device, authority, created, keys, secret, welcomeId, credential, certificate } = entered;
  const { keeper } = entered;
  const { records, body } = judgeRecords(entered, nowSeconds(clock));
  const anchor: ReceiverAnchor = {
    boardId,
    authority,
    created,
    firstHeldEpoch: 0,
    currentEpoch: 0,
    generation: GENERATION,
    roomId: keys.id,
  };
  await lock(lockName(boardId), () =>
    database.write(INSTALL_STORES, async (all) => {
      const rows = all.ofBoard(boardId);
      const isHere = (await rows.get('boards')) ?? (await rows.get('counters'));
      if (isHere) throw new Error('This board is on this device already.');
      const k = await firstFreeCounter(rows.device, boardId);
      await Promise.all([
        rows.put('boards', {
          boardId,
          created,
          localOnly: false,
          ...(keeper
            ? { creationPhase: 'ready', creator: person, device }
            : {
                joinPhase: 'ready',
                joinedPerson: person,
                joinedDevice: device,
                joinProof: { initialWelcomeId: welcomeId },
              }),
          receiverAnchor: anchor,
          stash: { epoch: 0, phase: 'pending', secret },
        }),
        rows.put('counters', {
          ...FIRST_COUNTERS,
          boardId,
          k,
          writer: crypto.randomUUID(),
          ...(keeper && { nextDocSeq: SEED + 1 }),
          receiverGeneration: GENERATION,
          noteDue: { epoch: 0, since: nowSeconds(clock) },
        }),
        rows.put('docState', { boardId, bytes: Uint8Array.of(0, 0), throughSeq: keeper ? SEED : 0 }),
        rows.put('entered', { boardId, epoch: 0, sv: encodeCanonicalStateVector(new Map()) }),
        rows.put('epochs', { boardId, epoch: 0, keys, generation: GENERATION }),
        rows.put('records', records),
        rows.put('certs', { boardId, epoch: 0, credentialId: credential.id, credential: certificate }),
        ...(keeper ? [rows.put('keeper', { boardId, ...keeper })] : []),
        ...body.relays.map((relay) =>
          rows.put('relays', {
            boardId,
            relay,
            receiverEpochs: [0],
            counting: true,
            reason: null,
            changedAt: clock.nowMs(),
          }),
        ),
      ]);
    }),
  );
}

type BoardRecords = Pick<EnteredBoard, 'boardId' | 'authority' | 'created' | 'keys' | 'records'>;

/** What the records of a board's first epoch say together. `body` is the one that holds now. */
export function judgeRecords({ boardId, authority, created, keys, records: held }: BoardRecords, now: number) {
  const anchor = { boardId, authority, created, firstHeldEpoch: 0, currentEpoch: 0, epochs: [{ keys }] };
  const terms = { anchor, now, carried: new Map() };
  const judged = held.map((record) => verifyRecord(record, terms)).flatMap((each) => (each.ok ? [each.value] : []));
  const epoch = resolveRecords(judged, anchor).epochs[0];
  const current = judged.find(({ event }) => event.id === epoch?.currentId);
  if (!epoch || !current) throw new Error('Current and closing board records are missing');
  const sent = judged.map((record) => ({ epoch: 0, event: record.sent }));
  const records: RecordsRow = { boardId, ...epoch, held: sent, generation: GENERATION };
  return { records, body: current.body };
}
