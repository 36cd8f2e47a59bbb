import { type ControlOperation, encodeControlMessage } from '../../../../lib/chat/control-message.ts';
import { CONTROL_CHANNEL } from '../../../../lib/chat/logo-image.ts';
import { wipe } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { hostOf, type NodeRoomDescriptor, verifyNodeRoomDescriptor } from '../../../../lib/home-node/descriptor.ts';
import { AHEAD_SECONDS } from '../../../../lib/home-node/node-event.ts';
import { isClockRefused } from '../../../../lib/home-node/request-error.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { readControl } from '../../../../lib/session/agent/read-control.ts';
import { ownsNode } from '../own-pairing.ts';
import { isNewerNode, nodeDestinationMatches } from './match.ts';
import type { MovingRoom } from './moving-room.ts';
import { followNewerNode } from './newer-node.ts';
import { createPartCollector } from './parts.ts';

export type RoomMoveNeeds = {
  /** A copy of the key by which the person keeps the room, or null. */
  authoritySk(): Uint8Array | null;
  isOnCall(): boolean;
  /** Opens the room by its new link, in place of this one, and says so. */
  reopen(link: string, text: string): void;
};

export type MoveProgress = {
  /** The name of the node. Empty until it is known. */
  readonly host: string;
  /** How much of the history is there. Null before any of it is copied. */
  readonly copied: { readonly done: number; readonly all: number } | null;
};

/** A room on relays may move to its keeper's node. */
export type RoomMove = {
  /** Null where the person cannot move it. */
  readonly choice: { readonly line: string | undefined; readonly isMoving: boolean; start(): void } | null;
  /** While the person moves it from here, how far that is. */
  readonly progress: MoveProgress | null;
  /** Why messages wait: this device is about to follow, and members who are on the node already would not hear them here. */
  waitsFor(): string | null;
  onChange(listener: () => void): () => void;
  callChanged(): void;
};

const ON_CALL = 'End this device’s call before moving the room. Other devices can finish their calls before following.';
const UNCHECKED =
  'Someone in this room says it has moved, but this device cannot check that from its saved copy. Ask the room’s owner for its current link.';

const movedTo = (node: NodeRoomDescriptor) => `This room has moved to ${hostOf(node)}`;
const unconfirmed = (node: NodeRoomDescriptor) =>
  `${movedTo(node)}, but this device cannot confirm the move from its saved copy. Ask the room’s owner for its current link and open it to rejoin the room there.`;
const noAccess = (node: NodeRoomDescriptor) => `${movedTo(node)}, and this device no longer has access to it.`;
const willFollow = (node: NodeRoomDescriptor) =>
  `${movedTo(node)}. This device will follow as soon as one of the owner’s devices is online. Chat messages you send meanwhile will go once it has moved.`;
const wrongClock = (node: NodeRoomDescriptor) =>
  `${movedTo(node)}. This device will follow as soon as its clock is right: it seems to be wrong.`;
const afterCall = (node: NodeRoomDescriptor) =>
  `This room is moving to ${hostOf(node)}. This device will follow after its call ends.`;

const FOLLOWING = 'Waiting to move to the room’s node.';

const RETRY_SECONDS = [15, 30, 60, 120, 300] as const;
/** A question to the owner is repeated every 30 seconds. When the node does not take it, messages go out as before. */
const HEARD_MS = 45_000;

/** Follows the room to its node, and lets its keeper move it. */
export function followMove(room: MovingRoom, needs: RoomMoveNeeds): RoomMove {
  const { session, access, page, person, say } = room;
  const { clock } = page;
  const changes = createListeners('move of a room');
  const parts = createPartCollector();
  const control = session.channel(CONTROL_CHANNEL);
  let announced: NodeRoomDescriptor | null = null;
  /** The person moves it from here. */
  let moving: MoveProgress | null = null;
  let isBusy = false;
  let awaitsCall = false;
  let tries = 0;
  let isFollowing = false;
  let stopHearing = () => {};
  let stopWaiting = () => {};
  let overtaken = new AbortController();

  function follows(is: boolean): void {
    stopHearing();
    if (is) stopHearing = clock.later(() => follows(false), HEARD_MS);
    if (isFollowing === is) return;
    isFollowing = is;
    changes.tell();
  }

  function note(event: NostrEvent | null): void {
    if (!event || !access) return;
    // this computer's clock may be behind, and it reads each announcement only once
    const at = Math.max(nowSeconds(clock), event.created_at);
    const node = verifyNodeRoomDescriptor(event, at, access.authority ?? undefined);
    if (node?.room !== session.roomId || !node.existing || node.event.id === announced?.event.id) return;
    if (access.authority === null) say({ kind: 'problem', text: UNCHECKED });
    if (access.authority === null || (announced && !isNewerNode(node, announced))) return;
    announced = node;
    tries = 0;
    overtaken.abort();
    look();
  }

  function hear(operation: ControlOperation, participant: string): void {
    if (operation.op === 'node') note(operation.event);
    if (operation.op === 'node-migration') note(parts.push(operation, participant, nowSeconds(clock)));
  }

  function look(): void {
    stopWaiting();
    awaitsCall = false;
    if (announced && !isBusy && !moving && room.current()) void follow(announced);
  }

  async function follow(node: NodeRoomDescriptor): Promise<void> {
    if (!access || !nodeDestinationMatches(node, access)) return say({ kind: 'problem', text: unconfirmed(node) });
    isBusy = true;
    overtaken = new AbortController();
    const signal = AbortSignal.any([room.signal, overtaken.signal]);
    const authoritySk = needs.authoritySk();
    try {
      const { followToNode } = await import('./follow.ts');
      const followed = await followToNode(room, node, {
        authoritySk,
        signal,
        answered: () => follows(true),
        asking: () => say({ kind: 'progress', text: willFollow(node) }),
        isOnCall: needs.isOnCall,
      });
      awaitsCall = followed === 'onCall';
      if (followed === 'noAccess') say({ kind: 'problem', text: noAccess(node) });
      else if (followed === 'onCall') say({ kind: 'progress', text: afterCall(node) });
      else needs.reopen(followed.link, `This room now uses ${hostOf(node)} for messages and calls.`);
    } catch (error) {
      if (signal.aborted) return;
      console.warn('This device could not follow a room to its node yet:', error);
      const isBehind = node.event.created_at > nowSeconds(clock) + AHEAD_SECONDS;
      if (isBehind || isClockRefused(error)) say({ kind: 'problem', text: wrongClock(node) });
      else say({ kind: 'progress', text: willFollow(node) });
      const wait = RETRY_SECONDS[Math.min(tries, RETRY_SECONDS.length - 1)] ?? 0;
      tries += 1;
      stopWaiting = clock.later(look, wait * 1000);
    } finally {
      wipe(authoritySk);
      follows(false);
      isBusy = false;
      if (node !== announced) look();
    }
  }

  async function start(): Promise<void> {
    if (moving || isBusy) return;
    if (needs.isOnCall()) return say({ kind: 'problem', text: ON_CALL });
    const authoritySk = needs.authoritySk();
    if (!authoritySk) return;
    moving = { host: '', copied: null };
    changes.tell();
    try {
      const { moveToNode } = await import('./follow.ts');
      await control.firstAnswer;
      await moveToNode(room, authoritySk, {
        // another device of the owner may have been quicker
        isAnnounced: () => announced !== null,
        preparing(host) {
          moving = { host, copied: null };
          changes.tell();
        },
        copying(done, all) {
          if (moving) moving = { ...moving, copied: { done, all } };
          changes.tell();
        },
        announce: (operation) => control.send(encodeControlMessage(operation)),
      });
    } catch (error) {
      console.warn('A room could not move to its node:', error);
      if (room.current()) say({ kind: 'problem', text: `This device has not moved yet: ${messageOf(error)}` });
    } finally {
      wipe(authoritySk);
      moving = null;
      changes.tell();
      look();
    }
  }

  // the node may be back as well
  room.onClose(room.transport.onConnection(() => tries > 0 && room.transport.connected && look()));
  const mayMove = () =>
    session.keepsRoom && !access?.node && !access?.approved && !access?.policy?.quiet && ownsNode(person);

  if (room.access?.node) followNewerNode(room, room.access.node);
  else room.onClose(readControl(control, (operation, { participant }) => hear(operation, participant)));
  room.onClose(() => {
    stopWaiting();
    stopHearing();
  });
  return {
    get choice() {
      if (!moving && !mayMove()) return null;
      return { line: moving?.host || undefined, isMoving: moving !== null, start: () => void start() };
    },
    get progress() {
      return moving;
    },
    waitsFor: () => (isFollowing ? FOLLOWING : null),
    onChange: changes.add,
    callChanged: () => awaitsCall && !needs.isOnCall() && look(),
  };
}
