import { type ConversationLog, type ConversationLogOptions, createConversationLog } from '../chat/conversation-log.ts';
import type { Writer } from '../chat/conversation-writer.ts';
import { ConversationClosedError } from '../chat/errors.ts';
import { type NostrEvent, tagValue } from '../nostr/event.ts';
import type { PastScope, PresentScope } from '../room/epochs/past-epochs.ts';
import { createRoomChannel, type HeldChannel, type RoomChannel, type RoomChannelNeeds } from './room-channel.ts';

/** The conversations of a room: its own and its channels. A change of the room applies to all of them. */
export type RoomLogs = {
  /**
   * Without a name, the room's own conversation. The same name returns the same log. `more` is used when it is opened for the
   * first time.
   */
  open(channel?: string, more?: Partial<ConversationLogOptions>): ConversationLog;
  /** For data that is not a conversation. The same name returns the same channel. */
  dataChannel(name: string): RoomChannel;
  /** Call this when it has changed whether the room's keys are in use. */
  standingChanged(): void;
  setCredential(credential: NostrEvent): void;
  setDisplayName(name: string): void;
  /** Call this when a person was blocked or unblocked. */
  refreshPolicy(): void;
  /** The room has another key now, whether or not this device has it. */
  rekey(epoch: PresentScope, past: readonly PastScope[]): void;
  /** For an event that was made on an earlier visit. It is refused when the room has changed its key since. */
  publish(event: NostrEvent): Promise<unknown>;
  close(): void;
};

export type RoomLogsNeeds = ConversationLogOptions & Pick<RoomChannelNeeds, 'isMember' | 'isRemoved' | 'standing'>;

export function createRoomLogs(shared: RoomLogsNeeds): RoomLogs {
  const logs = new Map<string | undefined, ConversationLog>();
  const channels = new Map<string, HeldChannel>();
  let { writer, epoch, past } = shared;

  function changeWriter(change: Partial<Writer>): void {
    writer = writer && { ...writer, ...change };
  }

  return {
    open(channel, more) {
      const known = logs.get(channel);
      if (known) return known;
      const log = createConversationLog({ ...shared, epoch, past, writer, channel, ...more });
      logs.set(channel, log);
      return log;
    },
    dataChannel(name) {
      const known = channels.get(name);
      if (known) return known;
      const channel = createRoomChannel(name, { ...shared, writer: () => writer });
      channel.rekey(epoch, past ?? []);
      channels.set(name, channel);
      return channel;
    },
    standingChanged() {
      for (const channel of channels.values()) channel.changed();
    },
    setCredential(credential) {
      changeWriter({ credential });
      for (const log of logs.values()) log.setCredential(credential);
    },
    setDisplayName(name) {
      changeWriter({ name });
      for (const log of logs.values()) log.setDisplayName(name);
    },
    refreshPolicy() {
      for (const log of logs.values()) log.refreshPolicy();
    },
    rekey(nextEpoch, nextPast) {
      epoch = nextEpoch;
      past = nextPast;
      for (const log of [...logs.values(), ...channels.values()]) log.rekey(nextEpoch, nextPast);
    },
    async publish(event) {
      const isCurrent = [...logs.values()].some(({ stream }) => stream === tagValue(event, 'd'));
      if (!isCurrent) throw new ConversationClosedError();
      return shared.transport.publish(event);
    },
    close() {
      for (const log of [...logs.values(), ...channels.values()]) log.close();
    },
  };
}
