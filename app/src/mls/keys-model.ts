/*
 * Keeps the state behind a settings sheet for one person's MLS keys and turns a button press into
 * one guarded run. `act` refuses overlap, sets the status, redraws, runs the work against the
 * account and stores the view that comes back. Work ends in one of three ways: a new view, null
 * for a cancelled question, or an error that decides the status text. The first run starts while
 * the model is still being built, so the sheet must bear a redraw before it holds the model.
 */
import { isHexKey } from '../../../lib/check.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import type { RevocationRecordView } from '../../../lib/mls/revocation/request-attempts.ts';
import type { SigningScope } from '../../../lib/mls/vault/vault-record.ts';
import type { VaultResult } from '../../../lib/mls/vault/vault-result.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { Sheet } from '../../../lib/ui/sheet.ts';
import { type MlsAccount, type MlsAccountView, Refusal } from './account.ts';
import { checkMessage, QUESTIONS, refusalText } from './settings-texts.ts';

/** What the person sees of their keys, and what they can do about them. */
export interface KeysModel {
  /** Null until the first answer. */
  readonly view: MlsAccountView | null;
  readonly status: string;
  readonly isBusy: boolean;
  readonly canSendRevocation: boolean;
  readonly actions: KeysActions;
}

/**
 * Nothing is returned to the caller: the outcome shows up in the model's `status` and `view`.
 * Typed text comes in raw and is trimmed here before use.
 */
export type KeysActions = {
  prepare(): void;
  pair(code: string, relays: string): void;
  genesis(): void;
  check(): void;
  checkDevice(): void;
  newDevice(): void;
  migrateDevice(): void;
  replaceDevice(): void;
  revokeDevice(): void;
  review(homeBox: string, method: SigningScope['method']): void;
  withdraw(scope: SigningScope): void;
  clear(): void;
  confirmRetired(subject: string, isSure: boolean): void;
  checkLostDevices(): void;
  /** Asks the keeper to take out this device. */
  sendRevocation(seen: RevocationRecordView): void;
};

type KeysModelNeeds = {
  readonly sheet: Pick<Sheet, 'current' | 'signal' | 'redraw' | 'stayOpenFor'>;
  /** Null when nobody is signed in. */
  readonly account: MlsAccount | null;
  readonly principal: string;
  readonly ask: DialogQueue['confirmInRoom'];
  readonly now: () => Seconds;
};

/** The person vouches again for a device when so little of their word is left. */
const RENEWED_BEFORE_SECONDS = 10 * 24 * 60 * 60;

const WORKING = 'Working…';
const CANCELLED = 'Cancelled. Local state was not changed by this action.';
const UNCONFIRMED = 'The operation could not be confirmed. Reopen these settings to read the saved state.';
const SIGNED_OUT = 'Sign in before opening MLS witness settings.';
const NO_BOX = 'Enter the exact 64-character lowercase Yarnel node identifier supplied by its keeper.';
const NOT_RETIRED = 'Enter the exact subject and confirm that the keeper retired it.';

type Question = Parameters<DialogQueue['confirmInRoom']>[1];

/** `open` comes before the first look. */
export function createKeysModel({ sheet, account, principal, ask, now }: KeysModelNeeds, open: () => Promise<void>) {
  let view: MlsAccountView | null = null;
  let status = '';
  let isBusy = false;

  /** One thing at a time. `work` gives null when the person thought better of it. */
  async function act(work: (account: MlsAccount) => Promise<MlsAccountView | null>): Promise<void> {
    // The flag is tested and set before the first await, so a second press finds it true and is
    // dropped without touching the status.
    if (isBusy) return;
    isBusy = true;
    status = WORKING;
    sheet.redraw();
    try {
      // Thrown inside the try, so being signed out ends like any other refusal, with its text as
      // the status. `work` has not run yet, which means `open` is not called either.
      if (!account) throw new Refusal(SIGNED_OUT);
      const next = await sheet.stayOpenFor(runAttempt(sheet, ({ step }) => step(work(account))));
      // Null leaves the last view standing. An error skips this line and so keeps it as well.
      view = next ?? view;
      status = next ? checkMessage(next) : CANCELLED;
    } catch (error) {
      // A Refusal carries words meant for the person. Any other error may have struck before or
      // after the change took hold, so the status claims neither.
      if (!(error instanceof Refusal)) console.warn('Private groups: this could not be done:', error);
      status = error instanceof Refusal ? error.message : UNCONFIRMED;
    }
    // Reached after success and failure alike, because the catch rethrows nothing; otherwise the
    // sheet would stay busy for good.
    isBusy = false;
    sheet.redraw();
  }

  const asked = (question: Question) => ask(sheet, question);

  /** Changes something of the device, and looks how it stands then. */
  const change = (question: Question, work: (account: MlsAccount) => Promise<VaultResult<unknown>>): Promise<void> =>
    act(async (account) => {
      if (!(await asked(question))) return null;
      return changed(account, work(account));
    });

  // The operation is already running when its promise arrives here. A refused result becomes a
  // throw so that `act` can show its text, and after success the vault is read again to get a
  // view.
  async function changed(account: MlsAccount, change: Promise<VaultResult<unknown>>): Promise<MlsAccountView> {
    const done = await change;
    if (!done.ok) throw new Refusal(refusalText(done.refusal));
    return account.vaultState();
  }

  // Null when the vault has not been read, when reading it failed, and when it holds no device.
  const shownDevice = () => (view?.vault?.ok ? (view.vault.value?.device ?? null) : null);

  /** As long as the dialog is open, the person's word for their device does not run out unnoticed. */
  async function checkDevice(account: MlsAccount): Promise<MlsAccountView> {
    const seen = await account.vaultState();
    const overview = seen.vault?.ok ? seen.vault.value : null;
    if (!overview) return seen;
    // With `now()` at 1,000,000 the limit is 1,864,000: a credential ending at 1,863,999 ends
    // soon, one ending at 1,864,000 does not.
    const endsSoon = overview.device.credentialExpiresAt < now() + RENEWED_BEFORE_SECONDS;
    // The question comes last, so nobody is asked about a revoked or long-lasting credential. A no
    // still returns what was seen, not null, and therefore does not read as cancelled.
    if ((overview.isValidNow && !endsSoon) || overview.revoked || !(await asked(QUESTIONS.renewDevice))) return seen;
    return changed(account, account.renewDevice());
  }

  const actions: KeysActions = {
    prepare: () => void act((account) => account.prepare()),
    // Splitting ' a  b' gives '', 'a' and 'b'; the filter drops the empty piece. A blank field
    // ends as an empty list.
    pair: (code, relays) => void act((account) => account.pair(code.trim(), relays.split(/\s+/).filter(Boolean))),
    genesis: () => void act((account) => account.genesis()),
    check: () => void act((account) => account.check()),
    checkDevice: () => void act(checkDevice),
    newDevice: () => void change(QUESTIONS.newDevice, (account) => account.enrolDevice()),
    migrateDevice: () => void change(QUESTIONS.migrateDevice, (account) => account.migrateDevice()),

    replaceDevice() {
      const device = shownDevice();
      if (device) void change(QUESTIONS.replaceDevice(device.device), (account) => account.enrolDevice(device.device));
    },

    revokeDevice() {
      const device = shownDevice();
      if (!device) return;
      // Taken before the question, so the credential named there is the one revoked, even if the
      // view changes meanwhile.
      const { credentialId } = device;
      void change(QUESTIONS.revokeDevice(credentialId), (account) => account.revokeCredential(credentialId));
    },

    review: (box, method) =>
      void act(async (account) => {
        const [device, homeBox] = [shownDevice()?.device, box.trim()];
        if (!device || !isHexKey(homeBox)) throw new Refusal(NO_BOX);
        const scope = { principal, persona: account.persona, device, homeBox, method };
        // A no counts as a denial here and shows that refusal's text, unlike the null used for
        // other questions.
        if (!(await asked(QUESTIONS.allow(scope)))) throw new Refusal(refusalText('denied'));
        return changed(account, account.approveScope(scope));
      }),

    withdraw: (scope) => void change(QUESTIONS.withdraw(scope), (account) => account.withdraw(scope)),

    clear: () =>
      void act(async (account) => {
        if (!view || view.enrolment.state === 'empty') return null;
        // The installation on show is remembered before asking, and `account.clear` is told
        // exactly that one.
        const { installation } = view.enrolment;
        return (await asked(QUESTIONS.clear)) ? account.clear(installation) : null;
      }),

    confirmRetired: (given, isSure) =>
      void act(async (account) => {
        const subject = given.trim();
        if (!isHexKey(subject) || !isSure) throw new Refusal(NOT_RETIRED);
        return (await asked(QUESTIONS.retired(subject))) ? account.confirmRetired(subject) : null;
      }),

    checkLostDevices: () => void act((account) => account.revocationRecords()),
    sendRevocation: (seen) => void act((account) => account.sendRevocation(seen)),
  };

  const model: KeysModel = {
    get view() {
      return view;
    },
    get status() {
      return status;
    },
    get isBusy() {
      return isBusy;
    },
    get canSendRevocation() {
      return account?.canSendRevocation === true;
    },
    actions,
  };

  void act(async (account) => {
    await open();
    return account.state();
  });
  return model;
}
