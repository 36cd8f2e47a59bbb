import { wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import { type EventSigner, type NostrEvent, readEvent, tagValue } from '../../nostr/event.ts';
import { issuePersonCredential } from '../../session/kit.ts';
import type { BoardPerson } from '../ports.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { loadLocalIdentity } from './local-identity.ts';
import { verifyPersonCredential } from './person-credential.ts';

/** The person's credential for this device. */
export type DeviceApproval = {
  readonly credential: NostrEvent;
  /** Whether the credential runs out within a week. */
  readonly renewalDue: boolean;
};

type AuthoriseNeeds = {
  readonly database: PlosketDatabase;
  readonly person: BoardPerson;
  readonly clock: Clock;
  readonly lock: Lock;
  /** Whether to ask the signer also while the stored credential holds, if a new one is due. */
  readonly renew?: boolean;
};

const RENEWAL_SECONDS = 7 * 24 * 60 * 60;

const rowId = (person: string, device: string) => `identity:credential:${person}:${device}`;

/** Null when this person has not approved the device, or when the credential has run out. */
export async function readPersonCredential(
  database: PlosketDatabase,
  person: string,
  device: string,
  now: number,
): Promise<DeviceApproval | null> {
  if (!Number.isSafeInteger(now) || now < 0) throw new Error('Invalid credential clock');
  const row = await database.read(['device'], (rows) => rows.device.get(rowId(person, device)));
  return readApproval(row?.credential, person, device, now);
}

/** Has the person approve this device, unless they already have. The attempt belongs to that person: it ends when another one signs in. */
export async function authoriseDevice(attempt: Attempt, needs: AuthoriseNeeds): Promise<DeviceApproval> {
  const { database, person, clock, lock, renew = false } = needs;
  const device = await attempt.step(() => devicePubkey(database));

  async function ask(): Promise<DeviceApproval> {
    const identity: EventSigner = {
      pubkey: person.pubkey,
      signEvent: (event) => person.signer.signEvent(event, attempt.signal),
    };
    const issued = issuePersonCredential({ identity, devicePubkey: device, now: nowSeconds(clock) });
    const credential = await attempt.step(issued);
    const approval = readApproval(credential, person.pubkey, device, nowSeconds(clock));
    if (!approval) throw new Error('Signer returned an invalid device credential');
    const row = { id: rowId(person.pubkey, device), credential };
    await database.write(['device'], (rows) => attempt.step(rows.device.put(row)));
    return approval;
  }

  // another window may be asking the same signer
  const work = lock(`plosket-person-credential:${person.pubkey}:${device}`, async () => {
    const kept = await attempt.step(() => readPersonCredential(database, person.pubkey, device, nowSeconds(clock)));
    return kept && !(renew && kept.renewalDue) ? kept : ask();
  });
  return attempt.step(work);
}

async function devicePubkey(database: PlosketDatabase): Promise<string> {
  const { secretKey, pubkey } = await loadLocalIdentity(database, 'device');
  wipe(secretKey);
  return pubkey;
}

function readApproval(value: unknown, person: string, device: string, now: number): DeviceApproval | null {
  const credential = readEvent(value);
  if (!credential) return null;
  const checked = verifyPersonCredential(credential, { identity: person, now });
  if (!checked.ok || checked.device !== device) return null;
  return { credential, renewalDue: Number(tagValue(credential, 'expiration')) - now <= RENEWAL_SECONDS };
}
