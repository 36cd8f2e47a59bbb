import { isRecord } from '../../../lib/check.ts';
import { fromUtf8, utf8, wipe } from '../../../lib/crypto/bytes.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import {
  createSealedRecordStore,
  SEAL_BYTES,
  type SealedRecord,
  type SealedRecordStore,
  UnreadableRecordError,
} from '../../../lib/storage/sealed-record-store.ts';
import { OBRIN_LOGIN_KEYS, SESSION_FIELDS } from '../../../obrin-login/src/login-storage.ts';
import {
  capturePersonaConnection,
  isSameSession,
  type Persona,
  type PersonaConnection,
  sessionStorageOf,
} from './persona-connection.ts';

/** The signers that this device can go back to without a new sign-in. The one used last comes first. */
export interface SignerPersonas {
  /** Null when none was ever kept. */
  selection(): Promise<PersonaSelection | null>;
  connection(pubkey: string): Promise<PersonaConnection | null>;
  /** Keeps a new sign-in and selects it. `previous` is the one that was in use before there were personas. */
  add(connection: PersonaConnection, previous?: PersonaConnection | null): Promise<PersonaSelection>;
  /** Selects a kept persona whose signer is back. Fails when another window has changed it since `saved` was read. */
  select(saved: PersonaConnection, fresh: PersonaConnection): Promise<PersonaSelection>;
  /** Keeps the connection of a signer that has moved, and selects no persona. What another window changed since `saved` stays. */
  renew(saved: PersonaConnection, fresh: PersonaConnection): Promise<PersonaSelection>;
  /** Removes a persona or, without one, only selects none. */
  disconnect(pubkey?: string): Promise<PersonaSelection>;
  /** Removes them all, and the key under which they were sealed. */
  erase(): Promise<void>;
}

export type PersonaSelection = { readonly active: string | null; readonly personas: readonly Persona[] };

type PersonaList = { readonly active: string | null; readonly connections: readonly PersonaConnection[] };

const MOST_BYTES = 2 ** 21;
const NONE: PersonaList = { active: null, connections: [] };

const UNREADABLE = 'The saved persona list is unreadable.';
const CONNECTION_UNREADABLE = 'A saved signer connection is unreadable.';
const NO_SPACE = 'There is not enough space for another saved connection.';
const CHANGED = 'This signer connection changed. Open Personas and choose it again.';

export const personaRecordStore = (lock: Lock): SealedRecordStore =>
  createSealedRecordStore({
    name: 'quendle-signer-personas-v1',
    purpose: 'quendle.signer-personas.v1',
    mostBytes: MOST_BYTES,
    lock,
  });

/** `origin` is that of the page: a sign-in for another one is none for this program. */
export function createSignerPersonas(store: SealedRecordStore, origin: string): SignerPersonas {
  async function read(record: SealedRecord): Promise<PersonaList | null> {
    const plain = await record.read().catch((error) => {
      throw error instanceof UnreadableRecordError ? new Error(UNREADABLE) : error;
    });
    if (!plain) return null;
    try {
      return await checkList(parseList(plain), origin);
    } finally {
      wipe(plain);
    }
  }

  async function write(record: SealedRecord, list: PersonaList): Promise<PersonaSelection> {
    await checkList(list, origin);
    const plain = utf8(JSON.stringify(list));
    try {
      if (plain.length + SEAL_BYTES > MOST_BYTES) throw new Error(NO_SPACE);
      await record.write(plain);
    } finally {
      wipe(plain);
    }
    return selectionOf(list);
  }

  /** Reads and writes in one turn, so that windows do not undo each other's changes. */
  const change = (next: (list: PersonaList) => PersonaList) =>
    store.inTurn(async (record) => write(record, next((await read(record)) ?? NONE)));

  return {
    selection: () =>
      store.inTurn(async (record) => {
        const list = await read(record);
        return list && selectionOf(list);
      }),
    connection: (pubkey) =>
      store.inTurn(async (record) => (await read(record))?.connections.find((each) => each.pubkey === pubkey) ?? null),

    add: (connection, previous) =>
      change(({ connections }) => {
        const others = connections.filter(({ pubkey }) => pubkey !== connection.pubkey);
        const replaced = connections.find(({ pubkey }) => pubkey === connection.pubkey);
        const isKnown = !previous || [connection, ...others].some(({ pubkey }) => pubkey === previous.pubkey);
        const label = connection.label || replaced?.label || '';
        return {
          active: connection.pubkey,
          connections: [{ ...connection, label }, ...others, ...(isKnown ? [] : [previous])],
        };
      }),

    select: (saved, fresh) =>
      change(({ connections }) => {
        const stored = connections.find(({ pubkey }) => pubkey === saved.pubkey);
        if (!stored || fresh.pubkey !== saved.pubkey || !isSameSession(stored, saved)) throw new Error(CHANGED);
        const others = connections.filter((each) => each !== stored);
        return { active: fresh.pubkey, connections: [{ ...fresh, label: stored.label }, ...others] };
      }),

    renew: (saved, fresh) =>
      change(({ active, connections }) => ({
        active,
        connections: connections.map((each) => (isSameSession(each, saved) ? { ...fresh, label: each.label } : each)),
      })),

    disconnect: (pubkey) =>
      change(({ active, connections }) => ({
        active: pubkey !== undefined && pubkey !== active ? active : null,
        connections: connections.filter((each) => each.pubkey !== pubkey),
      })),

    erase: () => store.inTurn((record) => record.erase()),
  };
}

const selectionOf = ({ active, connections }: PersonaList): PersonaSelection => ({
  active,
  personas: connections.map(({ pubkey, label, method }) => ({ pubkey, label, method })),
});

function parseList(plain: Uint8Array): PersonaList {
  const value: unknown = JSON.parse(fromUtf8(plain));
  if (!isRecord(value) || !Array.isArray(value.connections)) throw new Error(UNREADABLE);
  return value as PersonaList;
}

/** Checks a list, which another version of the program may have written. */
async function checkList(list: PersonaList, origin: string): Promise<PersonaList> {
  const seen = new Set<string>();
  for (const connection of list.connections) {
    if (!isRecord(connection) || seen.has(connection.pubkey) || !(await isWhole(connection, origin))) {
      throw new Error(CONNECTION_UNREADABLE);
    }
    seen.add(connection.pubkey);
  }
  if (list.active !== null && !seen.has(list.active)) throw new Error('The selected persona is missing.');
  return list;
}

const SESSION_KEYS: readonly string[] = SESSION_FIELDS.map((field) => OBRIN_LOGIN_KEYS[field]);

async function isWhole(connection: PersonaConnection, origin: string): Promise<boolean> {
  const { pubkey, label, method, session } = connection;
  if (typeof label !== 'string' || (sanitiseDisplayName(label) ?? '') !== label || !isRecord(session)) return false;
  if (!Object.keys(session).every((key) => SESSION_KEYS.includes(key))) return false;
  const captured = await capturePersonaConnection(sessionStorageOf(connection), pubkey, label, origin);
  return captured !== null && captured.method === method;
}
