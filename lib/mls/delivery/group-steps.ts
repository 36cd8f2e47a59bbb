import { wipe } from '../../crypto/bytes.ts';
import type { Phase } from '../engine/types.ts';
import type {
  BoxResult,
  DeliveryClient,
  DriveInput,
  DrivenRooms,
  DriverOutcome,
  DriverState,
  ProcessReport,
  RoomCustody,
  RoomDelivery,
  StepExpectation,
} from '../rooms/types.ts';

export type RoundResult =
  | RoundDone
  /** Nothing was done: the home server did not say who it is. */
  | { readonly state: 'offline'; readonly answer: Exclude<BoxResult<never>, { readonly state: 'ok' }> }
  /** The group is in no state in which a round could do anything for it. */
  | { readonly state: 'stopped'; readonly phase: Phase }
  | Exclude<DriverOutcome<never>, { readonly state: 'active' }>;

type RoundDone = Readonly<RoundCounts> & {
  readonly state: 'done';
  readonly generation: bigint;
  /** The home server's. */
  readonly installation: string;
  readonly phase: Phase['type'];
};

export type RoundCounts = {
  delivered: number;
  processed: number;
  /** Records that have to wait. */
  held: number;
  /** The records that wait because an earlier one to the same member does. */
  leafHeld: number;
  /** The home server gave no answer that led on. */
  stalled: boolean;
  /** Whether the home server takes no more for now. */
  limited: boolean;
};

/** What became of one record. */
type Processed = {
  readonly hasChanged: boolean;
  /** Whether it was a new text of a member who is still in the group. */
  readonly isMembersText: boolean;
  /** What the home server may do with the record. */
  readonly ack: ProcessReport['ack']['type'];
};

export const STALE = { state: 'pending', reason: 'stale', refused: false } as const;

/** Ends a round at once. */
export class RoundEnded extends Error {
  override readonly name = 'RoundEnded';

  constructor(readonly result: RoundResult) {
    super(result.state);
  }
}

export type GroupNeeds = {
  readonly rooms: DrivenRooms;
  readonly client: DeliveryClient;
  readonly custody: RoomCustody;
  readonly session: string;
  readonly isLive: () => boolean;
};

/** One group during a round. Each step builds on what the last one has left, and throws a `RoundEnded` when the round can't go on. */
export function createGroupSteps({ rooms, client, custody, session, isLive }: GroupNeeds) {
  const homeBox = client.box;
  let state: DriverState | null = null;
  let generation: bigint | null = null;
  let installation = '';

  function unwrap<T>(outcome: DriverOutcome<T>): T {
    if (outcome.state !== 'active') throw new RoundEnded(outcome);
    mustBeLive();
    return outcome.value;
  }

  function mustBeLive(): void {
    if (!isLive()) throw new RoundEnded(STALE);
  }

  function expected(): StepExpectation {
    if (generation === null) throw new Error('A round reads its group first.');
    return { generation, homeBox, installation };
  }

  /** Reads the group's state. Another window may have changed the group: then nothing that was seen of it counts. */
  async function look(): Promise<DriverState> {
    const next = unwrap(await rooms.driverState(custody, session));
    forget();
    state = next;
    if (generation !== null && next.generation !== generation) throw new RoundEnded(STALE);
    if (next.binding.homeBox !== homeBox) throw new RoundEnded({ state: 'refused', reason: 'wrong-box' });
    generation = next.generation;
    return next;
  }

  /** Wipes what it has given. */
  function forget(): void {
    for (const { envelope } of state?.outbox ?? []) wipe(envelope);
  }

  return {
    look,
    forget,

    /** Reads the state of a group for which a round can do something. Its envelopes are wiped with the next look. */
    async read(): Promise<DriverState> {
      const next = await look();
      const { phase } = next;
      const mayGoOn = phase.type === 'NeedsRecovery' ? phase.reason === 'Gap' : phase.type !== 'Removed';
      if (!mayGoOn) throw new RoundEnded({ state: 'stopped', phase });
      return next;
    },

    /** The home server is asked only while the group still belongs to it. */
    async ask<T>(request: () => Promise<BoxResult<T>>): Promise<BoxResult<T>> {
      const { generation } = expected();
      unwrap(await rooms.confirmTransport(custody, session, { generation, homeBox }));
      const answer = await request();
      mustBeLive();
      return answer;
    },

    isAt(known: string): void {
      installation = known;
    },

    async drive(input: DriveInput): Promise<void> {
      mustBeLive();
      generation = unwrap(await rooms.drive(custody, session, expected(), input)).generation;
    },

    /** Whether the engine took what the home server has signed. */
    async offer(input: Extract<DriveInput, { readonly receipt: Uint8Array }>): Promise<boolean> {
      mustBeLive();
      const outcome = await rooms.drive(custody, session, expected(), input);
      mustBeLive();
      if (outcome.state === 'refused' && outcome.reason.startsWith('engine:')) return false;
      generation = unwrap(outcome).generation;
      return true;
    },

    async process(record: Omit<RoomDelivery, keyof StepExpectation>): Promise<Processed> {
      mustBeLive();
      const before = generation;
      const report = unwrap(await rooms.process(custody, session, { ...record, ...expected() }));
      generation = report.generation;
      wipe(record.envelope);
      const { ack, events } = report;
      const isMembersText = events.some((event) => event.type === 'Message' && state?.members.includes(event.leafId));
      return { hasChanged: generation !== before, isMembersText, ack: ack.type };
    },
  };
}
