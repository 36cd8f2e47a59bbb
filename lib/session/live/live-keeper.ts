import { changedTransport } from '../../nostr/changed-transport.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import type { KeeperState } from '../keeper/keeper-state.ts';
import { createRoomAgent, type RoomAgent, type RoomAgentNeeds } from '../room-agent.ts';
import type { KeptEpoch } from '../session-options.ts';

/**
 * A room's keys and its link, which another program stores. Events that relays must get are stored there before they are sent,
 * so that no member gets a key that is lost when this program stops.
 */
export type LiveKeeperJournal = {
  /** `pending`: some events were not sent yet. `retired`: the link no longer admits anybody. */
  readonly status: 'pending' | 'active' | 'retired' | 'unavailable';
  /** The only relays of the room. */
  relayPolicy(): readonly string[];
  snapshot(): KeeperState;
  checkpoint(state: KeeperState): Promise<void>;
  /** Stores a rekey and the state that follows it. The journal is `pending` from then on. */
  prepareRekey(rekey: NostrEvent, state: KeeperState): Promise<void>;
  /** Sends the events that were not sent yet. Returns whether all have been sent now. */
  offerPending(publish: (event: NostrEvent) => Promise<unknown>): Promise<boolean>;
  /** Retires the link, which then no longer admits anybody. */
  retire(): Promise<void>;
  close(): void;
};

export type LiveKeeperNeeds = Omit<
  RoomAgentNeeds,
  'state' | 'onState' | 'commitRekey' | 'transport' | 'link' | 'ends'
> & {
  readonly journal: LiveKeeperJournal;
  openTransport(relays: readonly string[]): Transport;
  readonly link: Omit<RoomAgentNeeds['link'], 'relays'>;
  /** Answers people who come by the link while the owner is online. Without it, they get no answer. */
  readonly liveAdmission?: { host(room: RoomAgent, onLost: () => void): { close(): void } } | undefined;
};

type LiveRoomAgent = Pick<RoomAgent, 'closeRoom' | 'leave'> & {
  /** For all other tasks. It has left when this has. */
  readonly room: Omit<RoomAgent, 'closeRoom' | 'leave' | 'deleteOwnEvents'>;
  /** The link no longer admits anybody. The room continues. */
  retireInvitation(): Promise<void>;
};

/** Only one program at a time keeps a room. */
const inUse = new WeakSet<LiveKeeperJournal>();

/**
 * Keeps a room whose state lies in a journal. When the journal fails, the program leaves, because a key that the journal does
 * not have must never be used.
 */
export async function keepLiveRoom(needs: LiveKeeperNeeds): Promise<LiveRoomAgent> {
  const { journal, openTransport, link, liveAdmission, on, ...others } = needs;
  if (inUse.has(journal)) throw new Error('live keeper already belongs to a room agent');
  if (link.policy?.quiet) {
    throw new Error('live keeper requires an explicit transport and its own state, relay and lifetime policy');
  }
  const relays = journal.relayPolicy();
  const transport = openTransport(relays);
  inUse.add(journal);
  let agent: RoomAgent | null = null;
  let guests: { close(): void } | null = null;
  let isMoving = false;
  let isWriting = false;
  let kept: Promise<unknown> = Promise.resolve();
  let leaving: Promise<void> | null = null;

  const isReady = () => journal.status === 'active' || journal.status === 'retired';
  const handOver = () => journal.offerPending((event) => transport.publish(event));

  function leave(): Promise<void> {
    leaving ??= (async () => {
      guests?.close();
      try {
        await agent?.leave();
        await kept.catch(() => {}); // its error was already reported
      } finally {
        transport.close();
        journal.close();
        inUse.delete(journal);
      }
    })();
    return leaving;
  }

  const giveUp = () => void leave().catch(warn);

  /** Until the journal has the change, nothing else is stored and nothing is sent. */
  async function move(change: () => Promise<void>, unfinished: string): Promise<void> {
    isMoving = true;
    isWriting = true;
    try {
      await kept;
      await change();
      isWriting = false;
      if (journal.status === 'pending' && !(await handOver())) throw new Error(unfinished);
    } catch (error) {
      giveUp();
      throw error;
    } finally {
      isMoving = false;
      isWriting = false;
    }
  }

  async function checkpoint(state: KeeperState): Promise<void> {
    if (epochOf(state) !== epochOf(journal.snapshot())) throw new Error('the room has another key than its journal');
    await journal.checkpoint(state);
  }

  function keep(state: KeeperState): Promise<unknown> {
    if (isMoving || leaving) return kept; // the journal has this state, or is about to get it
    kept = kept.then(() => checkpoint(state));
    kept.catch((error) => {
      warn(error);
      giveUp();
    });
    return kept;
  }

  async function commitRekey(rekey: NostrEvent, epoch: KeptEpoch): Promise<void> {
    const state = agent?.state ?? journal.snapshot();
    // a closed room's last epoch has no members
    const next = state.closed ? state : { ...state, kept: epoch, epochAt: rekey.created_at };
    await move(() => journal.prepareRekey(rekey, next), 'live keeper handoff is pending');
  }

  async function publish(event: NostrEvent): Promise<unknown> {
    // relays return a rekey before they confirm it, and the room's lists follow at once
    if (isWriting || !(isMoving || isReady())) throw new Error('live keeper transition blocks publication');
    return transport.publish(event);
  }

  try {
    if (journal.status === 'pending' && !(await handOver())) throw new Error('live keeper recovery is pending');
    if (!isReady()) throw new Error('live keeper is not available for a room');
    const room = await createRoomAgent({
      ...others,
      state: journal.snapshot(),
      onState: keep,
      commitRekey,
      transport: changedTransport(transport, { publish }),
      link: { ...link, relays },
      on: {
        ...on,
        ended() {
          on?.ended?.();
          giveUp();
        },
      },
    });
    agent = room;
    if (journal.status === 'active') guests = liveAdmission?.host(room, giveUp) ?? null;
    return {
      room,
      async retireInvitation() {
        if (isMoving || leaving) throw new Error('live keeper is unavailable');
        await move(() => journal.retire(), 'live keeper retirement is pending');
        guests?.close();
        guests = null;
      },
      async closeRoom(by, options) {
        await room.closeRoom(by, options);
        await leave();
      },
      leave,
    };
  } catch (error) {
    await leave();
    throw error;
  }
}

const epochOf = ({ kept }: KeeperState): number => kept?.epoch ?? 0;

const warn = (error: unknown): void => console.warn('live keeper:', error);
