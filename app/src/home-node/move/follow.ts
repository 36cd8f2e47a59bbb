import { ArchiveStorageError } from '../../../../lib/chat/archive-port.ts';
import type { ControlOperation } from '../../../../lib/chat/control-message.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { hostOf, type NodeRoomDescriptor } from '../../../../lib/home-node/descriptor.ts';
import { shortNodeRoomLink } from '../../../../lib/home-node/link.ts';
import { openNodeRoomRelay } from '../../../../lib/home-node/room-relay.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { oldKeys } from '../../records/message-keys.ts';
import { readNodePairing } from '../../records/node-pairing.ts';
import { type NodeRoomRecord, saveNodeRoom, wipeNodeRoom } from '../../records/node-rooms.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import { HistoryTooLongError, transferNodeHistory, withoutDeleted } from './history.ts';
import type { MovingRoom } from './moving-room.ts';
import { announcementOf } from './parts.ts';
import { prepareMove } from './prepare.ts';
import { findWayToNode, type WayNeeds } from './way-to-node.ts';

type Progress = (done: number, all: number) => void;

/** Brings what this device has of the room to its node, where the device is let in already. */
async function copyHistory(room: MovingRoom, record: NodeRoomRecord, signal: AbortSignal, progress?: Progress) {
  const { page, session, transport } = room;
  const { clock, archives, nodes } = page;
  const kept = await archives.everythingOf(session.roomId, oldKeys(room.person.records, session.roomId));
  const connected = transport.health().flatMap(({ url, state }) => (state === 'connected' ? url : []));
  const left = await withoutDeleted(kept, { pool: transport, relays: connected, clock, signal });
  const device = localIdentity(record.deviceSk);
  const allowed = () => !signal.aborted;
  const target = openNodeRoomRelay(record.node, device, 'room', { ...nodes.relays, allowed });
  try {
    // whoever followed before may have deleted something there
    const events = await withoutDeleted(left, { pool: target, relays: [record.node.relay], clock, signal });
    await transferNodeHistory({ events, target, clock, signal, ...(progress && { progress }) });
  } finally {
    target.close();
  }
}

export type MoveSteps = {
  isAnnounced(): boolean;
  preparing(host: string): void;
  readonly copying: Progress;
  announce(operation: ControlOperation): Promise<void>;
};

/** Moves a room that the person keeps to their node. Until the room has heard of it, it goes on where it is. */
export async function moveToNode(
  room: MovingRoom,
  authoritySk: Uint8Array,
  { isAnnounced, preparing, copying, announce }: MoveSteps,
): Promise<void> {
  if (isAnnounced()) return;
  const { session, person, signal } = room;
  const { epoch } = session;
  const pairing = readNodePairing(person.records, session.participant);
  if (pairing) preparing(hostOf(pairing));
  const record = await prepareMove(room, authoritySk);
  try {
    await copyHistory(room, record, signal, copying);
    for (const operation of isAnnounced() ? [] : announcementOf(record.node.event)) {
      if (!room.current() || session.epoch !== epoch) throw new Error('The room or account changed');
      await announce(operation);
    }
  } finally {
    wipeNodeRoom(record);
  }
}

export type Followed = { readonly link: string } | 'noAccess' | 'onCall';

/** Gives the room's new link once this device can go there, or why it does not. */
export async function followToNode(
  room: MovingRoom,
  node: NodeRoomDescriptor,
  needs: WayNeeds & { isOnCall(): boolean },
): Promise<Followed> {
  const { session, person, page } = room;
  const { records } = person;
  const record = await findWayToNode(room, node, needs);
  if (!record) return 'noAccess';
  try {
    await copyHistory(room, record, needs.signal).catch((error) => {
      // a damaged archive must not keep its owner out: what it still holds, the room gets back from it little by little
      if (!(error instanceof ArchiveStorageError || error instanceof HistoryTooLongError)) throw error;
      console.warn('This device follows a room to its node without bringing what it has kept:', error);
    });
    needs.signal.throwIfAborted();
    if (needs.isOnCall()) return 'onCall';
    const now = nowSeconds(page.clock);
    const link = shortNodeRoomLink(page.linkBase, node.event, now);
    saveNodeRoom(records, { ...record, source: { link: room.link, activated: true } }, now);
    rememberRoom(records, { roomId: session.roomId, link, openedAt: now });
    return { link };
  } finally {
    wipeNodeRoom(record);
  }
}
