import type { OperationOf } from '../../../../lib/chat/control-message.ts';
import { isSignedBy } from '../../../../lib/chat/signed-statements.ts';
import { isRecord } from '../../../../lib/check.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { isRoomRelayList } from '../../../../lib/room/invitations/relay-and-storage-lists.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { readAllRecords, readRecord, writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { RelayChoices } from '../../relays/relay-choices.ts';
import type { ControlReaders } from '../control/read-control.ts';
import type { SayToRoom } from './say-to-room.ts';

type RelayList = OperationOf<'relays'>;

/** The relays that the room's authority has added for everybody in it. */
export type RoomRelays = {
  /** As everybody can check it. Null while there is none. */
  readonly list: RelayList | null;
  readonly readers: ControlReaders;
  /**
   * Adds these for everybody. Gives what to say, nothing when the person called it off. Null for whoever does not keep the room.
   */
  readonly share: ((urls: readonly string[]) => Promise<string>) | null;
};

export type RoomRelaysNeeds = {
  readonly authority: string;
  readonly sayToRoom: SayToRoom;
  /** Whoever comes by the link should find the new relays in it. */
  renewLink(): void;
};

const RELAYS = 'quendle.room-relays.v1.';

export const keptRelayList = (store: PersonStore, roomId: string): RelayList | null =>
  readRecord(store, RELAYS + roomId, readRelayList);

/** Before any room is opened or watched: the relays of its link may be gone by now. */
export function addKeptRelays(store: PersonStore, choices: RelayChoices): void {
  for (const { id, value } of readAllRecords(store, RELAYS, readRelayList)) {
    if (value) choices.setRoomRelays(id, { added: value.relays });
  }
}

export function followRoomRelays(room: OpenRoom, { authority, sayToRoom, renewLink }: RoomRelaysNeeds): RoomRelays {
  const { session, person, page, access, say } = room;
  const { roomId } = session;
  const { choices } = page.relays;
  const scope = `room:${roomId}`;
  let list = keptRelayList(person.records, roomId);

  /** Gives those that are new here. */
  function take(next: RelayList): readonly string[] {
    const { relays, version, sig } = next;
    list = next;
    try {
      writeRecord(person.records, RELAYS + roomId, { relays, version, sig });
    } catch (error) {
      console.warn('The relays of a room could not be kept:', error);
    }
    const before = new Set(choices.effective(scope, access?.relays).map(({ url }) => url));
    // nobody loses a relay that they use
    choices.setRoomRelays(roomId, { added: [...relays, ...choices.sharedRelays(roomId)] });
    return relays.filter((url) => !before.has(url));
  }

  async function share(urls: readonly string[]): Promise<string> {
    const version = Math.max(nowSeconds(page.clock), (list?.version ?? 0) + 1);
    const next = session.sign({ op: 'relays', relays: urls, version });
    if (!(await page.dialogs.confirmInRoom(room, question(next.relays)))) return '';
    take(next);
    await sayToRoom(next);
    renewLink();
    return 'Everyone in this room will add these relays the next time their app hears from it.';
  }

  return {
    get list() {
      return list;
    },
    readers: {
      relays(operation) {
        if (!isSignedBy(authority, operation, roomId) || operation.version <= (list?.version ?? -1)) return;
        const added = take(operation);
        if (added.length === 0 || session.keepsRoom) return;
        say({ kind: 'done', text: `This room now also uses ${added.join(', ')}, as its owner asked.` });
      },
    },
    share: session.keepsRoom ? share : null,
  };
}

const question = (relays: readonly string[]) => ({
  title: 'Use these relays for everyone?',
  message: `Everyone in this room will also connect to ${relays.join(', ')}. Whoever runs each relay will carry this room’s messages and calls setup, encrypted, and can see when people are active. Nobody loses a relay they already use.`,
  confirmLabel: 'Use for everyone',
});

function readRelayList(value: unknown): RelayList | null {
  if (!isRecord(value) || !isRoomRelayList(value.relays)) return null;
  const { relays, version, sig } = value;
  if (!Number.isSafeInteger(version) || Number(version) < 0) return null;
  return typeof sig === 'string' && /^[0-9a-f]{128}$/.test(sig)
    ? { op: 'relays', relays, version: Number(version), sig }
    : null;
}
