import * as Y from 'yjs';
import { deriveClientId } from '../encoding/client-ids.ts';
import type { BoardActivity } from '../session/activity.ts';
import { BOARD, createMember, NOW } from '../wire/wire-fixture.ts';

export const member = await createMember();

/** What signing takes of it. */
export const activity = {
  boardId: BOARD,
  device: member.device,
  person: member.person,
  epoch: 0,
  epochKeys: member.epoch,
  credential: member.cred,
  certificate: member.cert,
} as unknown as BoardActivity;

export const signer = { activity, deviceSecretKey: new Uint8Array(32).fill(2), at: NOW + 60 };

/** Edits of that device, one for each text. */
export function writeEdits(texts: readonly string[], counterOf: (index: number) => number = () => 0) {
  const doc = new Y.Doc();
  const edits: { readonly bytes: Uint8Array; readonly k: number }[] = [];
  for (const [index, text] of texts.entries()) {
    const k = counterOf(index);
    doc.clientID = deriveClientId(BOARD, member.device, k);
    doc.once('update', (bytes: Uint8Array) => void edits.push({ bytes, k }));
    doc.getMap('meta').set(`text ${index}`, text);
  }
  return edits;
}
