import { wipe } from '../../../lib/crypto/bytes.ts';
import type { RoomPolicy } from '../../../lib/room/access/room-policy.ts';
import type { DelegatedAdmission } from '../../../lib/room/invitations/grant.ts';
import type { RoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import type { RoomSession } from '../../../lib/session/room-session.ts';
import type { OwnerApproval } from '../records/approved-rooms.ts';
import type { PoolView } from '../relays/pool-view.ts';

/** What this device knows of a room before it is in: from its link, or from having made it. */
export type RoomAccess = {
  readonly roomId: string;
  readonly secret: Uint8Array;
  /** Null for an old link that carries the secret itself. */
  readonly invitation: RoomInvitation | null;
  /** Whoever holds it keeps the link working. */
  readonly inviterSk: Uint8Array | null;
  /** Whoever was let in by somebody may let others in for a while. */
  readonly delegate?: DelegatedAdmission['delegate'] | undefined;
  readonly policy: RoomPolicy | null;
  readonly relays: readonly string[];
  readonly iceUrls: readonly string[];
  readonly name: string | null;
  /** Whole seconds. */
  readonly endsAt: number | null;
  readonly destruct: boolean;
  readonly startedHere: boolean;
  /** In a room whose owner lets each device in by hand: as whom this one was let in, and with which keys. */
  readonly approved?: OwnerApproval | undefined;
  /** An epoch that the room had reached when somebody let this device in. */
  readonly reached?: number | undefined;
  /** The person has just asked somebody to let them in, and need not say once more that they want to. */
  readonly asked?: boolean;
};

export type JoinedRoom = { readonly session: RoomSession; readonly transport: PoolView };

/** Where the person stands with the room; the main pane shows one screen for each. */
export type RoomPhase =
  | { readonly at: 'opening' }
  /** The person chooses how to go in. */
  | { readonly at: 'door'; readonly problem: string | null }
  | { readonly at: 'joining'; readonly note: string }
  | { readonly at: 'joined' }
  /** The link could not be opened. */
  | { readonly at: 'failed'; readonly problem: string };

export type RoomChange = 'phase' | 'title' | 'unsent';

/**
 * One opened room, from the click on it until something else takes its place. Everything that belongs to the room lives
 * here, with the way to undo it.
 */
export interface RoomContext {
  /** The link that it was opened with. */
  readonly link: string;
  /** Null until the link has been read. */
  readonly access: RoomAccess | null;
  readonly joined: JoinedRoom | null;
  readonly phase: RoomPhase;
  readonly title: string;

  /** Aborts when the room closes. */
  readonly signal: AbortSignal;
  /** True until the room closes: makes the room the owner of attempts. */
  current(): boolean;

  load(access: RoomAccess): void;
  /** The room's people have given it another name than its link. */
  rename(name: string): void;
  enter(joined: JoinedRoom): void;
  show(phase: RoomPhase): void;
  /** Tells those who listen. A change of the phase is told by itself. */
  announce(change: RoomChange): void;
  on(change: RoomChange, listener: () => void): () => void;
  /** Runs when the room closes, last registered first. */
  onClose(undo: () => unknown): void;
  /** May be called twice. Resolves when everything that was registered has ended. */
  close(): Promise<void>;
}

export function createRoomContext(link: string, title: string): RoomContext {
  const end = new AbortController();
  const undoing: (() => unknown)[] = [];
  const listeners = new Map<RoomChange, Set<() => void>>();
  let access: RoomAccess | null = null;
  let name: string | null = null;
  let joined: JoinedRoom | null = null;
  let phase: RoomPhase = { at: 'opening' };
  let closing: Promise<void> | undefined;

  async function undoAll(): Promise<void> {
    end.abort();
    listeners.clear();
    for (const undo of undoing.reverse()) {
      try {
        await undo();
      } catch (error) {
        console.warn('Closing a room failed in part:', error);
      }
    }
    wipe(access?.secret);
    wipe(access?.inviterSk);
    wipe(access?.delegate?.delegateSk);
    wipe(access?.approved?.epoch.secret);
  }

  const room: RoomContext = {
    link,
    signal: end.signal,
    get access() {
      return access;
    },
    get joined() {
      return joined;
    },
    get phase() {
      return phase;
    },
    get title() {
      return name ?? access?.name ?? title;
    },
    current: () => !end.signal.aborted,
    load(next) {
      access = next;
      room.announce('title');
    },
    rename(next) {
      if (next === room.title) return;
      name = next;
      room.announce('title');
    },
    enter(next) {
      joined = next;
      room.show({ at: 'joined' });
    },
    show(next) {
      phase = next;
      room.announce('phase');
    },
    announce(change) {
      for (const listener of listeners.get(change) ?? []) listener();
    },
    on(change, listener) {
      const those = listeners.get(change) ?? new Set();
      listeners.set(change, those.add(listener));
      return () => void those.delete(listener);
    },
    onClose(undo) {
      if (end.signal.aborted) throw new Error('This room has closed.');
      undoing.push(undo);
    },
    close() {
      closing ??= undoAll();
      return closing;
    },
  };
  return room;
}
