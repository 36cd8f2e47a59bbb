import { CONTROL_CHANNEL } from '../../../../lib/chat/logo-image.ts';
import { nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { type NodeRoomDescriptor, verifyNodeRoomDescriptor } from '../../../../lib/home-node/descriptor.ts';
import { shortNodeRoomLink } from '../../../../lib/home-node/link.ts';
import { readControl } from '../../../../lib/session/agent/read-control.ts';
import { readNodeRoom, saveNodeRoom, wipeNodeRoom } from '../../records/node-rooms.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';
import { isNewerNode, isSameMove } from './match.ts';
import type { MovingRoom } from './moving-room.ts';
import { createPartCollector } from './parts.ts';

const OTHER_RECORD =
  'The keeper announced a different node record. Ask for the current invite link. This room stays on its pinned node.';

/** Goes on with the newer of two descriptors for one move. Gives whether it was one. */
export function takeNewerNode(store: PersonStore, node: NodeRoomDescriptor, account: string, now: Seconds): boolean {
  const kept = readNodeRoom(store, node.room, account, now);
  const isNewer = kept !== null && isSameMove(kept.node, node) && isNewerNode(node, kept.node);
  if (isNewer) saveNodeRoom(store, { ...kept, node }, now);
  wipeNodeRoom(kept);
  return isNewer;
}

/** The same while the room is open on its node. From the next visit on, everybody is there by the same link. */
export function followNewerNode(room: MovingRoom, pinned: NodeRoomDescriptor): void {
  const { session, person, page, say } = room;
  const { records } = person;
  const parts = createPartCollector();
  const stop = readControl(session.channel(CONTROL_CHANNEL), (operation, { participant }) => {
    const now = nowSeconds(page.clock);
    const isPart = operation.op === 'node-migration';
    const event = isPart ? parts.push(operation, participant, now) : operation.op === 'node' && operation.event;
    const node = event && verifyNodeRoomDescriptor(event, now, pinned.authority);
    if (!node || node.room !== pinned.room || !isNewerNode(node, pinned)) return;
    if (!isSameMove(node, pinned)) return say({ kind: 'problem', text: OTHER_RECORD });
    if (!takeNewerNode(records, node, session.participant, now)) return;
    const link = shortNodeRoomLink(page.linkBase, node.event, now);
    rememberRoom(records, { roomId: node.room, link, openedAt: now });
  });
  room.onClose(stop);
}
