import { isHexKey } from '../../check.ts';
import { toHex, utf8, wipe } from '../../crypto/bytes.ts';
import type { Owner } from '../../flow/attempt.ts';
import type { RevisionSignal } from '../../storage/rendezvous-vault.ts';
import {
  type ConfirmedState,
  InvalidVaultError,
  type PersonaCoordinator,
  PersonaStorageError,
  type PersonaTransaction,
  type PersonaView,
} from '../custody/types.ts';
import { encodeVaultRecord, readVaultRecord, type TypedVaultRecord } from './vault-record.ts';
import { refused, type VaultRefusal, type VaultResult } from './vault-result.ts';

/** The caller and the time for which the vault is asked. Results that were seen under a context that has ended count for nothing. */
export type VaultContext = {
  /** The party for whom the vault signs: the origin of the page. */
  readonly principal: string;
  readonly persona: string;
  /** The context ends with this owner. */
  readonly owner: Owner;
  /** A text that changes with each owner, and after each withdrawal in any window. */
  readonly revision: string;
  current(): boolean;
};

export type VaultNeeds = {
  readonly coordinator: PersonaCoordinator;
  /** Whole seconds. */
  readonly now: () => number;
  /** The counter of withdrawals that all windows share. */
  readonly signal: RevisionSignal;
};

export type RecordTurn = {
  readonly installation: string;
  write(record: TypedVaultRecord): Promise<void>;
};

/** `view` has the person's other objects, as they are in this turn. */
type PersonaTurn = RecordTurn & { readonly view: PersonaTransaction };

/** A step on the record as the witness confirms it. The device's secret key is wiped when the step ends. */
export type Step<Turn, T> = (record: TypedVaultRecord | null, turn: Turn) => VaultResult<T> | Promise<VaultResult<T>>;

/** The way to the record, wherever it is kept. */
export interface VaultAccess {
  context(principal: string, persona: string, owner: Owner): VaultContext;
  /** Ends every other context, in every window. Null when this context has ended itself. */
  renew(context: VaultContext): VaultContext | null;
  transact<T>(context: VaultContext, step: Step<RecordTurn, T>): Promise<VaultResult<T>>;
}

export interface RecordAccess extends VaultAccess {
  /** Runs a step after the witness has confirmed the record. */
  transact<T>(context: VaultContext, step: Step<PersonaTurn, T>): Promise<VaultResult<T>>;
  /** Runs a step without asking the witness. Gives "witness-pending" until another call has asked it. */
  readConfirmed<T>(context: VaultContext, step: Step<null, T>): Promise<VaultResult<T>>;
}

const RECORD_ID = toHex(utf8('quendle.typed-vault.v1'));

/** Reasons after which the vault can never be used again. */
const LOST: readonly string[] = ['seal-lost', 'missing-record', 'invalid'];

/** Makes the contexts of one vault object. */
export function createContexts(signal: RevisionSignal): VaultAccess['context'] {
  const names = new WeakMap<Owner, string>();

  function revisionOf(owner: Owner): string {
    const name = names.get(owner) ?? crypto.randomUUID();
    names.set(owner, name);
    return `${name}:${signal.current()}`;
  }

  return (principal, persona, owner) => {
    const revision = revisionOf(owner);
    const current = () => owner.current() && revisionOf(owner) === revision;
    return Object.freeze({ principal, persona, owner, revision, current });
  };
}

export function createRecordAccess({ coordinator, signal }: Omit<VaultNeeds, 'now'>): RecordAccess {
  const context = createContexts(signal);

  async function run<T>(
    { principal, persona, current }: VaultContext,
    ask: () => Promise<ConfirmedState<VaultResult<T>>>,
  ): Promise<VaultResult<T>> {
    if (!isHexKey(persona) || principal === '') return refused('unauthorised');
    if (!current()) return refused('stale');
    let state: ConfirmedState<VaultResult<T>>;
    try {
      state = await ask();
    } catch (error) {
      coordinator.invalidate(persona);
      if (error instanceof PersonaStorageError && LOST.includes(error.code)) return refused('restore-fenced');
      throw error;
    }
    if (!current()) return refused('stale');
    if (state.state === 'active') return state.value;
    if (state.state === 'fenced') return refused('restore-fenced');
    return refused(state.reason === 'stale' ? 'stale' : 'witness-pending');
  }

  return {
    context,

    renew(given) {
      if (!given.current()) return null;
      signal.renew();
      coordinator.invalidate();
      return context(given.principal, given.persona, given.owner);
    },

    transact: (given, step) =>
      run(given, () =>
        coordinator.transact(
          given.persona,
          (turn) => withRecord(turn, given.persona, (record) => step(record, recordTurn(turn, given.persona))),
          given.current,
        ),
      ),

    readConfirmed: (given, step) =>
      run(given, () =>
        coordinator.readConfirmed(
          given.persona,
          (view) => withRecord(view, given.persona, (record) => step(record, null)),
          given.current,
        ),
      ),
  };
}

/** Runs a step on the record, also for a caller that holds a turn of the persona already. */
export async function withRecord<T>(
  view: PersonaView,
  persona: string,
  work: (record: TypedVaultRecord | null) => T | Promise<T>,
): Promise<T> {
  const bytes = await view.readVault(RECORD_ID);
  const record = bytes && readVaultRecord(bytes, { persona, installation: view.installation });
  if (bytes && !record) throw new InvalidVaultError('The stored MLS vault record is unsupported or damaged.');
  try {
    return await work(record);
  } finally {
    wipe(record?.device.secretKey);
  }
}

const recordTurn = (turn: PersonaTransaction, persona: string): PersonaTurn => ({
  installation: turn.installation,
  view: turn,
  async write(record) {
    const bytes = encodeVaultRecord(record);
    try {
      // a record that could not be read again would end the persona with its next use
      const again = readVaultRecord(bytes, { persona, installation: turn.installation });
      if (!again) throw new PersonaStorageError('invalid');
      wipe(again.device.secretKey);
      await turn.putVault(RECORD_ID, bytes);
    } finally {
      wipe(bytes);
    }
  },
});

/** Wraps a step that needs a device which may sign at this time. */
export const withUsableDevice =
  <Turn, T>(
    now: () => number,
    step: (record: TypedVaultRecord, at: number, turn: Turn) => VaultResult<T> | Promise<VaultResult<T>>,
  ): Step<Turn, T> =>
  (record, turn) => {
    const at = now();
    if (!record) return refused('unauthorised');
    const refusal = refusalOfDevice(record, at);
    return refusal ? refused(refusal) : step(record, at, turn);
  };

function refusalOfDevice({ device, policy }: TypedVaultRecord, at: number): VaultRefusal | null {
  if (!Number.isSafeInteger(at) || at < 0 || device.credentialExpiresAt <= at) return 'expired';
  return policy.revoked.includes(device.credentialId) ? 'revoked' : null;
}
