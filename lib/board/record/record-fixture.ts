import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { canonicalJson } from '../encoding/canonical-json.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { BOARD, NOW, signAlike } from '../wire/wire-fixture.ts';
import type { BoardRecordBody } from './check-record.ts';

export const AUTHORITY_KEY = new Uint8Array(32).fill(3);
export const AUTHORITY = publicKeyOf(AUTHORITY_KEY);

/** The content of a board's first record, with the changes that a test wants. */
export const recordBody = (keeper: string, changes: Partial<BoardRecordBody> = {}): BoardRecordBody => ({
  v: 1,
  b: BOARD,
  e: 0,
  seq: 0,
  prev: null,
  created: NOW,
  keeper,
  mode: 'link',
  members: [{ p: keeper, since: NOW, via: 'creator' }],
  keep: [],
  frozen: null,
  invite: 'https://quendle.example/j/#x',
  relays: ['wss://relay.example/'],
  servers: [],
  grace: null,
  ...changes,
});

/** Signs any content, as a member who means harm could. */
export function signRecord(body: object | string, changes: Partial<NostrEvent> = {}): NostrEvent {
  const content = typeof body === 'string' ? body : canonicalJson(body);
  return signAlike({ kind: BOARD_RECORD_KIND, created_at: NOW, tags: [], content, ...changes }, AUTHORITY_KEY);
}
