import { isRecord } from '../../check.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { isSameTags, type NostrEvent, readEvent, tagValue } from '../../nostr/event.ts';
import { signExactly } from '../../nostr/sign-exactly.ts';
import { verifyEventUncached } from '../../session/kit.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { verifyPersonCredential } from '../keys/person-credential.ts';
import type { BoardPerson } from '../ports.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { DeviceRows } from '../store/rows.ts';

/** A person takes back their word for one of their devices, for good. */
export type DeviceRevocation = {
  /** The public key of the device. */
  readonly device: string;
  readonly credential: NostrEvent;
  /** Deletes the credential, as NIP-09 has it. */
  readonly deletion: NostrEvent;
};

type RevokeNeeds = { readonly database: PlosketDatabase; readonly person: BoardPerson; readonly clock: Clock };

const DELETION_KIND = 5;

const rowsOf = (person: string) => `identity:revocation:${person}:`;

/** Asks the person's signer. The boards hear of it from this device, each as soon as it is open here. */
export async function revokePersonDevice(
  attempt: Attempt,
  { database, person, clock }: RevokeNeeds,
  credential: NostrEvent,
): Promise<DeviceRevocation> {
  const device = approvedDeviceOf(credential, person.pubkey);
  if (!device) throw new Error('The selected device has no authenticated person credential');
  const known = (await attempt.step(() => listPersonDeviceRevocations(database, person.pubkey))).find(
    (each) => each.device === device,
  );
  if (known) return known;
  const now = nowSeconds(clock);
  const at = Math.max(now, credential.created_at);
  if (isAhead(at, now)) throw new Error('Device credential is ahead of the local clock');
  const asked = { kind: DELETION_KIND, created_at: at, tags: [['e', credential.id]], content: '' };
  const deletion = await attempt.step(
    signExactly(person.signer, asked, 'Signer returned an invalid device deletion', attempt.signal),
  );
  const revocation = { device, credential, deletion };
  await attempt.step(() =>
    database.write(['device'], (all) => all.device.put({ id: rowsOf(person.pubkey) + device, ...revocation })),
  );
  return revocation;
}

export const listPersonDeviceRevocations = (
  database: PlosketDatabase,
  person: string,
): Promise<readonly DeviceRevocation[]> => database.read(['device'], (all) => readRevocations(all.device, person));

export async function readRevocations(device: DeviceRows, person: string): Promise<readonly DeviceRevocation[]> {
  const found = await device.startingWith(rowsOf(person));
  return found.flatMap((row) => readRevocation(row, person) ?? []);
}

function readRevocation(value: unknown, person: string): DeviceRevocation | null {
  if (!isRecord(value)) return null;
  const [credential, deletion] = [readEvent(value.credential), readEvent(value.deletion)];
  if (!credential || !deletion) return null;
  const device = approvedDeviceOf(credential, person);
  const isDeletion =
    deletion.kind === DELETION_KIND &&
    deletion.pubkey === person &&
    deletion.content === '' &&
    deletion.created_at >= credential.created_at &&
    isSameTags(deletion.tags, [['e', credential.id]]) &&
    verifyEventUncached(deletion);
  return device && device === value.device && isDeletion ? { device, credential, deletion } : null;
}

/** The device that a credential approves. It is checked at its own date: one that has run out can still be taken back. */
export function approvedDeviceOf(credential: NostrEvent, person: string): string | null {
  const checked = verifyPersonCredential(credential, { identity: person, now: credential.created_at });
  return checked.ok ? (tagValue(credential, 'device') ?? null) : null;
}
