import { type ConversationLog, type ConversationLogOptions, createConversationLog } from '../chat/conversation-log.ts';
import type { Writer } from '../chat/conversation-writer.ts';
import { ConversationClosedError } from '../chat/errors.ts';
import { type NostrEvent, tagValue } from '../nostr/event.ts';
import type { PastScope, PresentScope } from '../room/epochs/past-epochs.ts';

/** The conversations of a room: its own and its channels. What changes for one changes for all. */
export type RoomLogs = {
  /** Without a name, the room's own. The same name gives the same log; `more` counts when it is opened first. */
  open(channel?: string, more?: Partial<ConversationLogOptions>): ConversationLog;
  setCredential(credential: NostrEvent): void;
  setDisplayName(name: string): void;
  /** Somebody was blocked or unblocked. */
  refreshPolicy(): void;
  /** The room has another key now, whether or not this device has it. */
  rekey(epoch: PresentScope, past: readonly PastScope[]): void;
  /** For an event that was made on an earlier visit. Refused when the room has moved since. */
  publish(event: NostrEvent): Promise<unknown>;
  close(): void;
};

export function createRoomLogs(shared: ConversationLogOptions): RoomLogs {
  const logs = new Map<string | undefined, ConversationLog>();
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
      for (const log of logs.values()) log.rekey(epoch, past);
    },
    async publish(event) {
      const isCurrent = [...logs.values()].some(({ stream }) => stream === tagValue(event, 'd'));
      if (!isCurrent) throw new ConversationClosedError();
      return shared.transport.publish(event);
    },
    close() {
      for (const log of logs.values()) log.close();
    },
  };
}
