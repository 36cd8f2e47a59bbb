import * as Y from 'yjs';
import { type BoardChunk, splitBoardBlob } from '../../chat/board-chunks.ts';
import { ConversationClosedError, CredentialExpiredError } from '../../chat/errors.ts';
import { randomBytes, toHex } from '../../crypto/bytes.ts';
import { growingWait } from '../../flow/growing-wait.ts';
import { messageOf } from '../../message-of.ts';
import { CredentialRenewalError } from '../../room/errors.ts';
import { type ChannelVoice, type RoomChannel, sealInTime } from '../../session/room-channel.ts';
import { createRelayPace } from '../relays/budget.ts';
import type { BoardChange } from './board-change.ts';
import { inPieces, withoutRemovals } from './in-pieces.ts';

/** What this device sends for the room's board. */
export type Outgoing = {
  /** What the person has just changed. */
  add(update: Uint8Array): void;
  /** What the room lacks. It may be large, so it leaves slowly, and edits and chat messages overtake it. It replaces what was to be filled in. */
  fill(kind: BoardChange['kind'], ...updates: readonly Uint8Array[]): void;
  /** The room has by now what was to be filled in, from another member. */
  spare(): void;
  readonly isIdle: boolean;
  readonly error: string | null;
  /** Sends at once what waits for another try. */
  resume(): void;
  close(): void;
};

export type OutgoingNeeds = {
  readonly channel: RoomChannel;
  readonly voice: ChannelVoice;
  random(): number;
  /** A relay has that part of it. */
  onPiece(eventId: string): void;
  onSent(change: BoardChange): void;
  /** Called when nothing is left to send, or sending has failed. */
  onRest(): void;
};

type Part = Omit<BoardChange, 'at'>;

const RETRY = { firstMs: 5000, longestMs: 60_000, spread: 0.1 };
const TEXT = 'Board update';
/** The room's relays get the same events, and count as one. */
const RELAYS = 'room';
const NO_ACCESS = 'This device’s access to the room ran out, so the board change was not sent';

export function createOutgoing({ channel, voice, random, onPiece, onSent, onRest }: OutgoingNeeds): Outgoing {
  const { clock } = channel;
  const pace = createRelayPace(clock);
  let edits: readonly Uint8Array[] = [];
  let missing: readonly Part[] = [];
  let isSending = false;
  let failures = 0;
  let error: string | null = null;
  let stopTimer = () => {};
  let endPause = () => {};
  let isClosed = false;

  function sendIn(milliseconds: number): void {
    stopTimer();
    if (!isClosed) stopTimer = clock.later(() => void sendAll(), milliseconds);
  }

  async function sendAll(): Promise<void> {
    if (isSending || channel.standing !== 'current') return;
    isSending = true;
    try {
      while (!isClosed && (edits.length > 0 || missing.length > 0)) await sendNext();
      error = null;
      failures = 0;
    } catch (reason) {
      // the room has another key, under which the same is sent
      error = reason instanceof ConversationClosedError ? null : textOf(reason);
      sendIn(growingWait(RETRY, failures++, random));
    }
    isSending = false;
    if (!isClosed) onRest();
  }

  async function sendNext(): Promise<void> {
    const [part] = missing;
    if (edits.length > 0 || !part) return sendEdits();
    await sendPart(part, () => waitForTurn(part));
    missing = missing.filter((each) => each !== part);
  }

  async function sendEdits(): Promise<void> {
    const taken = edits;
    for (const bytes of inPieces(Y.mergeUpdates([...taken]))) await sendPart({ kind: 'update', bytes });
    edits = edits.slice(taken.length);
  }

  /** Edits do not wait meanwhile. Gives false when the part is no longer needed. */
  async function waitForTurn(part: Part): Promise<boolean> {
    while (!isClosed && missing.includes(part)) {
      if (edits.length > 0) await sendEdits();
      const waitMs = pace.take(RELAYS, 'other');
      if (waitMs === 0) return true;
      await new Promise<void>((resolve) => {
        const stop = clock.later(resolve, waitMs);
        endPause = () => {
          stop();
          resolve();
        };
      });
    }
    return false;
  }

  async function sendPart({ kind, bytes }: Part, isWanted = async () => true): Promise<void> {
    const { stream } = channel;
    let at = 0;
    for (const board of splitBoardBlob(kind, bytes, toHex(randomBytes(16)))) {
      if (!(await isWanted())) return;
      at = await sendChunk(board, stream);
    }
    if (channel.stream !== stream) throw new ConversationClosedError();
    onSent({ kind, bytes, at });
  }

  async function sendChunk(board: BoardChunk, stream: string): Promise<number> {
    const event = await sealInTime(voice, { text: TEXT, board });
    // parts under two keys could not be put together
    if (channel.stream !== stream) throw new ConversationClosedError();
    await voice.publish(event);
    onPiece(event.id);
    return event.created_at;
  }

  return {
    add(update) {
      edits = [...edits, update];
      // sent in the same turn, as a large board takes its time to draw
      if (failures === 0) void sendAll();
      endPause();
    },
    fill(kind, ...updates) {
      // a device that was once made to remove things would pass that on to older programs
      const parts = updates.flatMap((update) => inPieces(withoutRemovals(update)));
      // a newcomer who reads back to a whole board finds the parts before it as well
      missing = parts.map((bytes, index) => ({ kind: index < parts.length - 1 ? 'update' : kind, bytes }));
      if (failures === 0) sendIn(0);
    },
    spare() {
      missing = [];
      endPause();
    },
    get isIdle() {
      return !isSending && edits.length === 0 && missing.length === 0;
    },
    get error() {
      return error;
    },
    resume() {
      failures = 0;
      if (edits.length > 0 || missing.length > 0) sendIn(0);
    },
    close() {
      isClosed = true;
      stopTimer();
      endPause();
    },
  };
}

const textOf = (reason: unknown): string =>
  reason instanceof CredentialExpiredError || reason instanceof CredentialRenewalError ? NO_ACCESS : messageOf(reason);
