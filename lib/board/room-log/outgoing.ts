import * as Y from 'yjs';
import { type BoardChunk, splitBoardBlob } from '../../chat/board-chunks.ts';
import { ConversationClosedError, CredentialExpiredError } from '../../chat/errors.ts';
import { randomBytes, toHex } from '../../crypto/bytes.ts';
import { growingWait } from '../../flow/growing-wait.ts';
import { messageOf } from '../../message-of.ts';
import { CredentialRenewalError } from '../../room/errors.ts';
import { type ChannelVoice, type RoomChannel, sealInTime } from '../../session/room-channel.ts';
import type { BoardChange } from './board-change.ts';
import { inPieces } from './in-pieces.ts';

/** What this device sends for the room's board. */
export type Outgoing = {
  /** What the person has just changed. It travels as it is: the difference of two boards carries all that was ever deleted. */
  add(update: Uint8Array): void;
  /** What the room lacks. */
  fill(kind: BoardChange['kind'], update: Uint8Array): void;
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

type Parcel = { readonly kind: BoardChange['kind']; readonly update: Uint8Array };

const RETRY = { firstMs: 5000, longestMs: 60_000, spread: 0.1 };
const TEXT = 'Board update';
const NO_ACCESS = 'This device’s access to the room ran out, so the board change was not sent';

export function createOutgoing({ channel, voice, random, onPiece, onSent, onRest }: OutgoingNeeds): Outgoing {
  const { clock } = channel;
  let edits: readonly Uint8Array[] = [];
  let missing: Parcel | null = null;
  let isSending = false;
  let failures = 0;
  let error: string | null = null;
  let stopTimer = () => {};
  let isClosed = false;

  function sendIn(milliseconds: number): void {
    stopTimer();
    if (!isClosed) stopTimer = clock.later(() => void sendAll(), milliseconds);
  }

  async function sendAll(): Promise<void> {
    if (isSending || channel.standing !== 'current') return;
    isSending = true;
    try {
      while (!isClosed && (edits.length > 0 || missing)) await sendNext();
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
    const taken = edits;
    if (taken.length > 0) {
      await send({ kind: 'update', update: Y.mergeUpdates([...taken]) });
      edits = edits.slice(taken.length);
    } else if (missing) {
      const parcel = missing;
      await send(parcel);
      if (missing === parcel) missing = null;
    }
  }

  /**
   * Sends one parcel. A newcomer who reads back to a whole board finds the parts before it as well, so only the last part is called whole.
   */
  async function send({ kind, update }: Parcel): Promise<void> {
    const parts = inPieces(update);
    for (const [index, bytes] of parts.entries()) await sendPart(index < parts.length - 1 ? 'update' : kind, bytes);
  }

  async function sendPart(kind: BoardChange['kind'], bytes: Uint8Array): Promise<void> {
    const { stream } = channel;
    let at = 0;
    for (const board of splitBoardBlob(kind, bytes, toHex(randomBytes(16)))) at = await sendChunk(board, stream);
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
    },
    fill(kind, update) {
      missing = { kind, update };
      if (failures === 0) sendIn(0);
    },
    get isIdle() {
      return !isSending && edits.length === 0 && !missing;
    },
    get error() {
      return error;
    },
    resume() {
      failures = 0;
      if (edits.length > 0 || missing) sendIn(0);
    },
    close() {
      isClosed = true;
      stopTimer();
    },
  };
}

const textOf = (reason: unknown): string =>
  reason instanceof CredentialExpiredError || reason instanceof CredentialRenewalError ? NO_ACCESS : messageOf(reason);
