import { loadSavedRoom } from '../records/saved-room.ts';
import { isJoinedAs } from '../records/saved-rooms.ts';
import type { OwnRecords } from './own-records.ts';
import type { RememberedAccount } from './remembered-account.ts';
import { shortNpub } from './short-npub.ts';
import type { PersonaSelection } from './signer-personas.ts';

export type PersonaRow = {
  readonly pubkey: string;
  readonly label: string;
  /** The end of the key, where two personas have the same name. */
  readonly key: string | null;
  readonly wasLastInRoom: boolean;
};

export type PersonasModel = {
  readonly current: PersonaRow | null;
  /** What the person has to know about the one that they are. */
  readonly note: string | null;
  /** Its signer is away, and can be asked for again. */
  readonly canReconnect: boolean;
  readonly others: readonly PersonaRow[];
};

export type PersonasState = {
  readonly account: RememberedAccount | null;
  readonly connected: boolean;
  /** Null until it has been read, and while there are none. */
  readonly selection: PersonaSelection | null;
  /** What a person calls themselves in their rooms. */
  nameOf(pubkey: string): string | null;
  /** When the persona joined the room at whose door the person stands. Null for one that was not in there. */
  joinedAt(pubkey: string): number | null;
};

/** When the persona joined a room that has not ended, or null. */
export function joinedAt(records: Pick<OwnRecords, 'of'>, roomId: string | null, pubkey: string): number | null {
  const room = roomId === null ? null : loadSavedRoom(records.of(pubkey), roomId);
  return room && room.endedAt === undefined && isJoinedAs(room, pubkey) ? (room.joinedAt ?? null) : null;
}

/** The button by which a person at the door of a room chooses another persona. */
export function switchLabel({ current, others }: Pick<PersonasModel, 'current' | 'others'>): string | null {
  if (!current && others.length === 0) return null;
  const last = others.find(({ wasLastInRoom }) => wasLastInRoom);
  return last ? `Switch persona · ${last.label} was last used here` : 'Switch persona';
}

const NOT_KEPT = 'Signed in with a pasted key, which is never kept. To come back, you will need that key again.';

export function personasModel({ account, connected, selection, nameOf, joinedAt }: PersonasState): PersonasModel {
  const saved = selection?.personas ?? [];
  const labelOf = (pubkey: string) =>
    saved.find((persona) => persona.pubkey === pubkey)?.label || nameOf(pubkey) || shortNpub(pubkey);
  const all = [...new Set([...(account ? [account.pubkey] : []), ...saved.map(({ pubkey }) => pubkey)])];
  const labels = all.map(labelOf);
  const joined = all.map((pubkey) => joinedAt(pubkey) ?? Number.NEGATIVE_INFINITY);
  const lastInRoom = joined.indexOf(Math.max(0, ...joined));
  const rows = all.map((pubkey, index): PersonaRow => {
    const label = labels[index] ?? '';
    const isAmbiguous = labels.filter((other) => other === label).length > 1;
    return { pubkey, label, key: isAmbiguous ? shortNpub(pubkey) : null, wasLastInRoom: index === lastInRoom };
  });
  return {
    current: account && (rows[0] ?? null),
    note: account?.method === 'nsec' ? NOT_KEPT : null,
    canReconnect: !connected && saved.some(({ pubkey }) => pubkey === account?.pubkey),
    others: account ? rows.slice(1) : rows,
  };
}
