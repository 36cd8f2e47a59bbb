/*
 * Builds a vault for tests around a witness, and lets several windows work on it. createVaults
 * enrols the person, stores a record with the test device unless told otherwise, and returns the
 * means to open windows, read the record and move the clock. Windows have coordinators of their
 * own but share the signal and the world object, so a change made through one can be noticed in
 * another.
 */
import { toHex, utf8 } from '../../crypto/bytes.ts';
import { createLife } from '../../flow/life.ts';
import { localIdentity } from '../../room/credentials/local-identity.ts';
import { issuePersonCredential } from '../../room/credentials/person-credential.ts';
import { createMemoryStore } from '../../storage/memory-store.ts';
import { createRevisionSignal } from '../../storage/rendezvous-vault.ts';
import { enrolledPersona } from '../custody/custody-fixture.ts';
import { device, deviceKey, person, personKey } from '../formats/formats-fixture.ts';
import { createCoordinatedVault } from './vault.ts';
import { encodeVaultRecord, readVaultRecord, type SigningScope, type TypedVaultRecord } from './vault-record.ts';

export const T = 1_767_225_600;
export const ORIGIN = 'https://quendle.example';
export const identity = localIdentity(personKey);
const RECORD_ID = toHex(utf8('quendle.typed-vault.v1'));
const always = () => true;

/** One person's vault, as several windows see it. `isEnrolled` puts the device of these tests there. */
export async function createVaults({ isEnrolled = true } = {}) {
  const { witness, enrolment, start } = await enrolledPersona(`vault-${crypto.randomUUID()}`, person);
  witness.enrol(enrolment);
  // Windows look at these as they work, so a test moves the time or takes the witness away by
  // setting them.
  const world = { now: T, isWitnessThere: true };
  const signal = createRevisionSignal(createMemoryStore(), 'revision');
  const credential = await issuePersonCredential({ identity, devicePubkey: device, now: T });
  const owner = { persona: person, installation: enrolment.installation };
  const { coordinator } = start();

  function openWindow() {
    // While the witness is away, each delivery is answered with status 503 and an empty body. The
    // coordinator above is started without this switch.
    const own = start((deliver) => (world.isWitnessThere ? deliver() : { status: 503, body: new Uint8Array() }));
    const vault = createCoordinatedVault({ coordinator: own.coordinator, signal, now: () => world.now });
    let life = createLife();
    return {
      vault,
      coordinator: own.coordinator,
      /** A context as the dialog makes one for each action. */
      context: () => vault.context(ORIGIN, person, life),
      // Contexts made before this belong to the closed life; those made afterwards get the new
      // one.
      reopen() {
        void life.close();
        life = createLife();
      },
    };
  }

  async function keep({ retired = [] }: Partial<Pick<TypedVaultRecord, 'retired'>> = {}) {
    // The expiry is the value in the credential's third tag. It has to be the credential's own,
    // since readVaultRecord gives null for a record where the two differ.
    const credentialExpiresAt = Number(credential.tags[2]?.[1]);
    const known = { persona: person, device, credential, credentialId: credential.id, credentialExpiresAt };
    const policy = { approved: [], revoked: [] };
    const record = { version: 1, ...owner, policy, journal: [], retired, migrated: false } as const;
    const bytes = encodeVaultRecord({ ...record, device: { ...known, secretKey: deviceKey } });
    await coordinator.transact(person, (turn) => turn.putVault(RECORD_ID, bytes), always);
  }

  /** What the witness has confirmed. */
  async function record(): Promise<TypedVaultRecord | null> {
    // Without a stored record the empty bytes do not parse, and the result is null.
    const read = await coordinator.transact(
      person,
      async (turn) => readVaultRecord((await turn.readVault(RECORD_ID)) ?? new Uint8Array(), owner),
      always,
    );
    return read.state === 'active' ? read.value : null;
  }

  if (isEnrolled) await keep();
  return { world, coordinator, record, keep, openWindow, credential };
}

/** Answers as the person does, and notes what they were asked. */
export function createPersonAsked(answer: 'approve' | 'deny' = 'approve') {
  const asked: SigningScope[] = [];
  const ask = async (scope: SigningScope) => {
    // Noted before the answer is given, so denied questions are counted too.
    asked.push(scope);
    return answer;
  };
  return { asked, ask };
}
