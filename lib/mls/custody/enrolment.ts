/*
 * Takes an installation from nothing through prepared and paired to genesis, and derives the
 * status from what is stored. The steps share one runner, which holds the persona, fences what
 * cannot be read, skips the step for a fenced installation and then computes the status. A step
 * that does not apply returns the stored state unchanged, so repeating one is harmless to an
 * enrolled installation. Pairing needs a prepared record, and genesis needs a paired one.
 */
import { fromHex, randomBytes, toHex, wipe } from '../../crypto/bytes.ts';
import { verifyWitnessCard } from '../../device-link/card.ts';
import { Overtaken } from '../../flow/attempt.ts';
import type { QmlsEngine } from '../engine/types.ts';
import type { PersonaConnection } from './persona-connection.ts';
import type { PersonaHandle, StoredPersona } from './persona-handle.ts';
import type { PersonaMarker } from './persona-marker.ts';
import { type Enrolment, writerOf } from './persona-record.ts';
import type { PersonaStore } from './persona-store.ts';
import { PersonaStorageError } from './types.ts';
import { DAMAGE } from './witnessed-coordinator.ts';

/** How far a person has come with the keys of private groups in this browser. */
export type EnrolmentStatus =
  | { readonly state: 'empty' }
  | { readonly state: 'prepared'; readonly installation: string; readonly writer: string }
  | { readonly state: 'paired'; readonly installation: string; readonly writer: string; readonly witness: string }
  | Enrolled
  | FencedInstallation;

/** The witness knows it once its keeper has run the command. */
type Enrolled = Enrolment & {
  readonly state: 'genesis';
  readonly installation: string;
  readonly command: string;
};

type FencedInstallation = {
  readonly state: 'fenced';
  readonly reason: string;
  readonly installation: string;
  /**
   * Null when the marker was fenced before genesis gave it a subject.
   */
  readonly subject: string | null;
  /** The subject stands in the sealed record too, not in the marker alone. */
  readonly isVerified: boolean;
};

/** Takes a person's installation through its first steps. Each fails with `Overtaken` once `current` has ended. */
export interface InstallationEnrolment {
  status(persona: string, current: () => boolean): Promise<EnrolmentStatus>;
  prepare(persona: string, current: () => boolean): Promise<EnrolmentStatus>;
  /** Once more takes another witness, until it is enrolled. */
  pair(
    persona: string,
    current: () => boolean,
    way: { readonly code: string; readonly relayUrls: readonly string[] },
  ): Promise<EnrolmentStatus>;
  /** Settles by which names the witness will know this installation. */
  genesis(persona: string, current: () => boolean): Promise<EnrolmentStatus>;
}

type InstallationEnrolmentNeeds = {
  readonly store: PersonaStore;
  readonly connection: Pick<PersonaConnection, 'pair'>;
  readonly engine: () => Promise<QmlsEngine>;
};

/**
 * Gives back what is stored afterwards, from which the status is made. Null means there is nothing
 * to read.
 */
type Step = (stored: StoredPersona | null, handle: PersonaHandle) => Promise<StoredPersona | null>;

export function createInstallationEnrolment(needs: InstallationEnrolmentNeeds): InstallationEnrolment {
  const { store, connection, engine } = needs;

  const run = (persona: string, current: () => boolean, step: Step): Promise<EnrolmentStatus> =>
    store.withPersona(persona, async (handle) => {
      mustGoOn(current);
      const stored = await readOrFence(handle);
      mustGoOn(current);
      // Read after `readOrFence`, which may have set the fence a moment ago.
      const isFenced = (await handle.marker())?.state === 'fenced';
      const after = isFenced ? stored : await step(stored, handle);
      // A write made by the step stays even when this throws; the next run starts from it.
      mustGoOn(current);
      return statusOf(after, await handle.marker());
    });

  return {
    status: (persona, current) => run(persona, current, async (stored) => stored),

    // An existing record is kept, so a second call creates no second installation.
    prepare: (persona, current) => run(persona, current, async (stored, handle) => stored ?? handle.create()),

    pair: (persona, current, { code, relayUrls }) =>
      run(persona, current, async (stored, handle) => {
        // Once genesis has stored a coordinator, the witness can no longer be exchanged.
        if (!stored || !isFresh(stored)) return stored;
        const { revision, record, marker } = stored;
        const writerSeed = fromHex(record.writerSeed);
        // The seed bytes are a copy made for this call and are wiped whether pairing succeeds or
        // fails.
        const witnessRoute = await connection
          .pair({ persona, writerSeed, code, relayUrls, current })
          .finally(() => wipe(writerSeed));
        mustGoOn(current);
        // No route means pairing was given up, so an earlier route stays in place.
        if (!witnessRoute) return stored;
        verifyWitnessCard(witnessRoute); // throws for a witness that is none
        return handle.write(revision, { ...record, witnessRoute }, marker);
      }),

    genesis: (persona, current) =>
      run(persona, current, async (stored, handle) => {
        // After genesis the stored enrolment comes back instead of a newly drawn subject, so the
        // keeper's command stays the same however often this is called.
        if (!stored?.record.witnessRoute || !isFresh(stored)) return stored;
        const { revision, record, marker } = stored;
        const { coordinatorGenesis } = await engine();
        mustGoOn(current);
        // 32 bytes, which become 64 hex digits in the enrolment and the command.
        const subject = randomBytes(32);
        const witness = verifyWitnessCard(stored.record.witnessRoute);
        const names = { subject, installation: fromHex(record.installation), witness: fromHex(witness) };
        // The digest goes into the enrolment, the marker and the command; the state goes into the
        // record alone.
        const { state, digest } = coordinatorGenesis(names);
        // the store compares the fields in this order
        const enrolment: Enrolment = {
          subject: toHex(subject),
          witness,
          writer: writerOf(record.writerSeed),
          digest: toHex(digest),
        };
        const { writer } = enrolment;
        // Record and marker go into one write with the same subject, writer and digest. From then
        // on `isFresh` is false.
        return handle.write(
          revision,
          { ...record, enrolment, coordinator: toHex(state) },
          { ...marker, state: 'genesis', subject: enrolment.subject, writer, digest: enrolment.digest },
        );
      }),
  };
}

function mustGoOn(current: () => boolean): void {
  if (!current()) throw new Overtaken();
}

/** What cannot be read any more is fenced, and its marker says so. */
async function readOrFence(handle: PersonaHandle): Promise<StoredPersona | null> {
  try {
    const stored = await handle.read({ mayLackInnerKey: true });
    // A cleared record needs no inner key, so its absence is no damage there.
    const isWhole = !stored || stored.record.cleared || (await handle.hasInnerKey());
    if (!isWhole) await handle.fence('seal-lost');
    // Returned although just fenced, so that the status can still tell whether the record holds an
    // enrolment.
    return stored;
  } catch (error) {
    // Errors that do not mean damage are passed on: a fence must not follow from a passing
    // failure.
    if (!(error instanceof PersonaStorageError && DAMAGE.includes(error.code))) throw error;
    await handle.fence(error.code);
    return null;
  }
}

/**
 * True while a witness may still be chosen: nothing enrolled, nothing cleared.
 */
const isFresh = ({ marker, record }: StoredPersona): boolean =>
  marker.state === 'prepared' && record.coordinator === null && !record.cleared;

function statusOf(stored: StoredPersona | null, marker: PersonaMarker | null): EnrolmentStatus {
  // Comes first, because a fence outweighs whatever the record still says.
  if (marker?.state === 'fenced') {
    const { reason, installation, subject } = marker;
    return {
      state: 'fenced',
      reason: reason ?? '',
      installation,
      subject,
      isVerified: stored?.record.enrolment != null,
    };
  }
  if (!stored) return { state: 'empty' };
  const { installation, enrolment, witnessRoute, writerSeed } = stored.record;
  if (enrolment) return { state: 'genesis', installation, ...enrolment, command: commandFor(installation, enrolment) };
  // Neither enrolled nor fresh, for example a cleared record without an enrolment: no status fits
  // it.
  if (!isFresh(stored)) throw new PersonaStorageError('invalid');
  const writer = writerOf(writerSeed);
  if (!witnessRoute) return { state: 'prepared', installation, writer };
  // The card is verified again on each status, and the witness's name is taken from it.
  return { state: 'paired', installation, writer, witness: verifyWitnessCard(witnessRoute) };
}

/** The command that the keeper of the witness runs there. */
const commandFor = (installation: string, { subject, writer, digest }: Enrolment): string =>
  `yarneld witness enrol --subject ${subject} --installation ${installation} --writer ${writer} --initial-digest ${digest}`;
