import { onTestFinished } from 'vitest';
import * as Y from 'yjs';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { createTestBoard } from '../document/board-fixture.ts';
import { deriveClientId } from '../encoding/client-ids.ts';
import { BOARD_UPDATE_KIND, MAX_PARTS } from '../encoding/kinds.ts';
import { createMemberDevice } from '../session/session-fixture.ts';
import { updatePayload } from '../wire/build-payloads.ts';
import { splitIntoParts } from '../wire/parts.ts';
import { BOARD, createMember, NOW } from '../wire/wire-fixture.ts';
import { receiveUpdateEvent } from './receive.ts';

export const RELAY = 'wss://relay.example/';

/** Another member of the board, whose edits the test delivers. */
export async function createOther(personByte: number, { k = 0, deviceByte = personByte + 100 } = {}) {
  const member = await createMember(0, personByte, deviceByte);
  const board = createTestBoard(deriveClientId(BOARD, member.device, k));

  /** An edit as it comes over relays. */
  const sign = (
    update: Uint8Array,
    at = NOW,
    counters: readonly number[] = [k],
    nonce?: Uint8Array<ArrayBuffer>,
  ): readonly NostrEvent[] => {
    const sh = toHex(sha256(update));
    return splitIntoParts(update, MAX_PARTS.u).map((part) =>
      member.send(BOARD_UPDATE_KIND, 'u', updatePayload(counters, sh, part), { at, ...(nonce && { nonce }) }),
    );
  };
  return {
    member,
    board,
    sign,
    hear: (...updates: readonly Uint8Array[]) => updates.forEach((update) => void Y.applyUpdate(board.doc, update)),
    /** Writes, and gives the one event of that. */
    write(key: string, value: unknown, at?: number): NostrEvent {
      board.meta.set(key, value);
      return sign(board.edits.at(-1) as Uint8Array, at)[0] as NostrEvent;
    },
  };
}

/** Ann's device on a board with one relay. */
export async function createReceiving() {
  const device = await createMemberDevice();
  const session = await device.open();
  onTestFinished(() => session.close());
  const needs = { session, clock: device.clock };
  return {
    ...device,
    session,
    needs,
    receive: (event: NostrEvent, relay = RELAY) => receiveUpdateEvent(needs, event, { epoch: 0, relay }),
    /** What of `meta` the board holds on the disk. */
    meta: () => session.turn([], async ({ doc }) => doc.getMap('meta').toJSON()),
  };
}
