import { onTestFinished } from 'vitest';
import * as Y from 'yjs';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_UPDATE_KIND, MAX_PARTS } from '../encoding/kinds.ts';
import { canonicalStateVector } from '../encoding/state-vector.ts';
import type { BoardSession } from '../ports.ts';
import { ensureSenderInstallation } from '../session/installation.ts';
import { type createMemberDevice, NO_OTHER_EPOCHS } from '../session/session-fixture.ts';
import type { ReadSnapshot } from '../snapshot/read-snapshot.ts';
import { createAuthor, stateOf } from '../snapshot/snapshot-fixture.ts';
import { memberNotePayload } from '../wire/build-payloads.ts';
import { splitIntoParts, type WrittenPart } from '../wire/parts.ts';
import { createMember, NOW } from '../wire/wire-fixture.ts';
import type { RepairNeeds } from './needs.ts';

type MemberDevice = Awaited<ReturnType<typeof createMemberDevice>>;

/** The session, of which the disk belongs to Ann, with what its repairs need. */
export async function createRepairing({ member, clock }: MemberDevice, session: BoardSession): Promise<RepairNeeds> {
  onTestFinished(() => session.close());
  await ensureSenderInstallation(session, member.person, { writerHold: true });
  const person = { pubkey: member.person, current: () => true, signal: session.signal, signer: {} as never };
  return { session, clock, person, epochs: NO_OTHER_EPOCHS };
}

/** A snapshot with these edits, by another device of Ann, who keeps the board. */
export async function snapshotOf(...updates: readonly Uint8Array[]): Promise<ReadSnapshot> {
  const { person: participant, device, sendInline } = await createAuthor(1, 77);
  const doc = new Y.Doc();
  for (const update of updates) Y.applyUpdate(doc, update);
  const state = stateOf(doc);
  return { ...state, parts: sendInline(state, NOW), participant, device, createdAt: NOW };
}

/** What a device says of its board. */
export async function noteOf(personByte: number, deviceByte: number, doc: Y.Doc, at: number): Promise<NostrEvent> {
  const member = await createMember(0, personByte, deviceByte);
  const vector = canonicalStateVector(doc);
  const [part] = splitIntoParts(vector, MAX_PARTS.m) as [WrittenPart];
  return member.send(BOARD_UPDATE_KIND, 'm', memberNotePayload(toHex(sha256(vector)), stateOf(doc).dg, part), { at });
}
