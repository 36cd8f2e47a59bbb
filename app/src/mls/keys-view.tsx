/*
 * Draws the key settings from the model and sends presses and submitted forms back to its actions.
 * What appears follows the enrolment state: pairing while prepared or paired, device and
 * lost-device parts at genesis, retirement when fenced. The inputs are not bound to any state;
 * their values are read from the form on submit, so a field's id must match the name its handler
 * looks up. Nothing is awaited here, since the model asks for a redraw when a run starts and ends.
 */
import type { ComponentChildren } from 'preact';
import { useRef } from 'preact/hooks';
import { isAdmin2Build } from '../../../lib/mls/build-profile.ts';
import type { EnrolmentStatus } from '../../../lib/mls/custody/enrolment.ts';
import type { VaultOverview } from '../../../lib/mls/vault/vault.ts';
import type { SigningScope } from '../../../lib/mls/vault/vault-record.ts';
import { copyField } from '../../../lib/ui/copy-field.ts';
import { formatDate } from '../../../lib/ui/dates.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { PasswordInput } from '../../../lib/ui/password-input.tsx';
import type { MlsAccountView } from './account.ts';
import type { KeysActions, KeysModel } from './keys-model.ts';
import { LostDevices } from './lost-devices/lost-devices-view.tsx';
import { isConfirmed, METHODS, standing } from './settings-texts.ts';

/**
 * Handed to the parts that can start something. `isBusy` greys out their buttons for the length of
 * a run, while the model itself drops a press that still gets through.
 */
type PartProps = { readonly actions: KeysActions; readonly isBusy: boolean };

/** Of one element in the form that was sent. */
const fieldOf = (form: HTMLFormElement, name: string) => form.elements.namedItem(name) as HTMLInputElement;

export function KeysView({ model, persona }: { readonly model: KeysModel; readonly persona: string | null }) {
  // These are getters on the model, so this line takes one snapshot for the whole draw. Later
  // changes show up with the next redraw.
  const { view, status, isBusy, actions } = model;
  const part = { actions, isBusy };
  // Three outcomes matter below: undefined when the vault was not read or reading failed, null
  // when it was read and holds no device, and otherwise the overview itself. Folding null into
  // undefined would hide the button for creating a device.
  const overview = view?.vault?.ok ? view.vault.value : undefined;
  return (
    <>
      <Standing view={view} status={status} {...part} />
      {view?.enrolment.state === 'genesis' && <Device overview={overview} {...part} />}
      {view && (
        <div class="rows">
          {view.enrolment.state === 'paired' && <OtherWitness {...part} />}
          {overview && <Permissions overview={overview} {...part} />}
          <Keys enrolment={view.enrolment} persona={persona} />
          {view.enrolment.state === 'genesis' && <Command text={view.enrolment.command} />}
          {view.enrolment.state === 'genesis' && (
            <Folded title="Lost or compromised devices">
              <LostDevices
                retained={view.revocations}
                failure={view.revocationError}
                canSend={model.canSendRevocation}
                isBusy={isBusy}
                check={actions.checkLostDevices}
                send={actions.sendRevocation}
              />
            </Folded>
          )}
          {view.enrolment.state !== 'empty' && <Recovery view={view} {...part} />}
        </div>
      )}
    </>
  );
}

type StandingProps = PartProps & { readonly view: MlsAccountView | null; readonly status: string };

function Standing({ view, status, actions, isBusy }: StandingProps) {
  const state = view?.enrolment.state;
  // Before the first answer both texts are empty, and the tests on them below leave out the
  // heading and the line instead of drawing empty elements.
  const [title, line] = view ? standing(view) : ['', ''];
  const button = (label: string, press: () => void) => (
    <button type="button" disabled={isBusy} onClick={press}>
      {label}
    </button>
  );
  // Built once and placed in one of two spots: inside the pairing form while prepared, otherwise
  // beside the buttons. The status is thus announced from a single element in either case.
  const said = (
    <p class="hint" role="status">
      {status}
    </p>
  );
  // The `|| undefined` leaves the attribute out altogether. A plain false on a data attribute
  // could be written as the text "false", which a selector testing for its presence would still
  // match.
  return (
    <section class="server" data-runs={(view && isConfirmed(view)) || undefined}>
      <span class="server-icon">
        <Icon name="shield" />
      </span>
      {title && <h3>{title}</h3>}
      {line && <p>{line}</p>}
      {state === 'prepared' ? (
        <Pairing actions={actions} isBusy={isBusy}>
          {said}
        </Pairing>
      ) : (
        <div class="server-buttons">
          {state === 'empty' && button('Prepare this browser', actions.prepare)}
          {state === 'paired' && button('Prepare keeper enrolment', actions.genesis)}
          {(state === 'genesis' || state === 'fenced') && button('Check witness now', actions.check)}
          {said}
        </div>
      )}
    </section>
  );
}

/**
 * Offers the pairing form again after a witness has been paired. It passes no children, as the
 * status already stands in the section above. The form in that section is drawn for 'prepared' and
 * this one for 'paired', so the field ids never occur twice at once.
 */
const OtherWitness = (part: PartProps) => (
  <Folded title="Choose a witness">
    <div class="field">
      <Pairing {...part} />
    </div>
  </Folded>
);

/**
 * Collects the relays and the code for `actions.pair`, which does the trimming and splitting.
 * `children` lets the caller set the status next to the submit button.
 */
function Pairing({ actions, isBusy, children }: PartProps & { readonly children?: ComponentChildren }) {
  function submit(event: SubmitEvent): void {
    // Without this the browser would send the form itself and reload the page, losing the sheet.
    event.preventDefault();
    const form = event.currentTarget as HTMLFormElement;
    const code = fieldOf(form, 'mlsWitnessCode');
    const { value } = code;
    // The code is emptied as soon as it has been read, so it does not linger in the page while
    // pairing runs. After a failure it has to be typed again; the relay addresses stay.
    code.value = '';
    actions.pair(value, fieldOf(form, 'mlsWitnessRelays').value);
  }
  return (
    <form class="door-form" autocomplete="off" onSubmit={submit}>
      <p class="hint">
        Ask your Yarnel keeper for a witness-only pairing code. This uses a separate connection identity for this
        account. Tovrel relays can observe connection timing and volume.
      </p>
      <div class="field">
        <label for="mlsWitnessRelays">Tovrel relay addresses</label>
        <input id="mlsWitnessRelays" type="text" autocomplete="off" spellcheck={false} placeholder="wss://…" />
        <p class="hint">Use the relay addresses supplied by your keeper, separated by spaces.</p>
      </div>
      <div class="field">
        <label for="mlsWitnessCode">Witness pairing code</label>
        <PasswordInput id="mlsWitnessCode" autocomplete="off" placeholder="yarnel:…" />
      </div>
      <div class="server-buttons">
        <button type="submit" disabled={isBusy}>
          Pair witness
        </button>
        {children}
      </div>
    </form>
  );
}

type DeviceProps = PartProps & {
  /** Undefined until somebody has looked; null when there is no device. */
  readonly overview: VaultOverview | null | undefined;
};

/**
 * Offers what fits the device's standing. Checking is possible in every case, creating needs a
 * look that found no device, and replacing needs a device, revoked or not. Revoking goes away once
 * it has been done.
 */
function Device({ overview, actions, isBusy }: DeviceProps) {
  const button = (label: string, press: () => void, isDanger = false) => (
    <button class={isDanger ? 'danger' : undefined} type="button" disabled={isBusy} onClick={press}>
      {label}
    </button>
  );
  // The mark depends on there being a device that is not revoked. A credential that has merely run
  // out keeps it, and the line below then tells of renewal.
  return (
    <section class="server" data-runs={(overview && !overview.revoked) || undefined}>
      <span class="server-icon">
        <Icon name="lock" />
      </span>
      <h3>MLS device and permissions</h3>
      <p id="mlsWitnessDevice">{deviceLine(overview)}</p>
      <div class="server-buttons">
        {button('Check MLS device', actions.checkDevice)}
        {overview === null && button('Create new MLS device', actions.newDevice)}
        {overview === null && mayMigrate() && button('Migrate existing preview device', actions.migrateDevice)}
        {overview && button('Replace MLS device', actions.replaceDevice)}
        {overview && !overview.revoked && button('Revoke device credential', actions.revokeDevice, true)}
      </div>
    </section>
  );
}

/** Builds in which people can be invited begin with a new device. */
const mayMigrate = (): boolean => !isAdmin2Build();

/**
 * The order of the tests matters. Undefined must be told apart from null before the general test
 * for a missing overview, and revocation comes before validity, so that a revoked credential is
 * not described as renewable; the model's check does not offer renewal for one either.
 */
function deviceLine(overview: VaultOverview | null | undefined): string {
  if (overview === undefined) return 'Device not checked in this view.';
  if (!overview)
    return `No coordinated device exists. Choose ${mayMigrate() ? 'migration or ' : ''}a new device below.`;
  if (overview.revoked) return 'Credential revoked.';
  return overview.isValidNow
    ? `Valid until ${formatDate(overview.device.credentialExpiresAt)}`
    : 'The credential is not valid at this time. Choose Check MLS device to renew it.';
}

/** All of it stands in the question before a permission is withdrawn. */
const shortKey = (key: string): string => `${key.slice(0, 8)}…${key.slice(-4)}`;

/**
 * No `open` is passed to the details element, so the browser keeps track of whether it is unfolded
 * and a redraw does not fold it up under the person's hands.
 */
const Folded = ({ title, children }: { readonly title: string; readonly children: ComponentChildren }) => (
  <details class="folded">
    <summary>
      {title}
      <Icon name="chevron" />
    </summary>
    {children}
  </details>
);

/**
 * Lists the approved scopes and, unless the credential is revoked, a form to ask for another.
 * Withdrawing stays possible after revocation. A row shows a 64-character box as its first 8 and
 * last 4 characters, but the button hands over the complete scope.
 */
function Permissions({ overview, actions, isBusy }: PartProps & { readonly overview: VaultOverview }) {
  function submit(event: SubmitEvent): void {
    event.preventDefault();
    const form = event.currentTarget as HTMLFormElement;
    // The cast rests on the options below, whose values are the keys of `METHODS`. An option added
    // by other means would slip past the type.
    const method = fieldOf(form, 'mlsWitnessPermissionMethod').value as SigningScope['method'];
    actions.review(fieldOf(form, 'mlsWitnessPermissionBox').value, method);
  }
  return (
    <Folded title="Permissions">
      <ul>
        {overview.approved.map((scope) => (
          <li key={`${scope.method} ${scope.homeBox}`} class="setting">
            <div>
              <p>{METHODS[scope.method]}</p>
              <p class="hint">
                {scope.principal} · Yarnel {shortKey(scope.homeBox)}
              </p>
            </div>
            <button type="button" disabled={isBusy} onClick={() => actions.withdraw(scope)}>
              Withdraw permission
            </button>
          </li>
        ))}
      </ul>
      {!overview.revoked && (
        <form autocomplete="off" onSubmit={submit}>
          <div class="field">
            <label for="mlsWitnessPermissionBox">Yarnel node identifier</label>
            <input id="mlsWitnessPermissionBox" type="text" maxLength={64} autocomplete="off" spellcheck={false} />
          </div>
          <div class="field">
            <label for="mlsWitnessPermissionMethod">Permission</label>
            <div class="with-button">
              <select id="mlsWitnessPermissionMethod">
                {Object.entries(METHODS).map(([method, label]) => (
                  <option key={method} value={method}>
                    {label}
                  </option>
                ))}
              </select>
              <button type="submit" disabled={isBusy}>
                Review permission
              </button>
            </div>
          </div>
        </form>
      )}
    </Folded>
  );
}

/**
 * Shows whichever identifiers the present state has. States differ in their fields, so each is
 * tested with `in` first; a missing one yields false, and the falsy entry draws neither term nor
 * value.
 */
function Keys({ enrolment, persona }: { readonly enrolment: EnrolmentStatus; readonly persona: string | null }) {
  const facts = [
    ['Account', persona],
    ['Installation', 'installation' in enrolment && enrolment.installation],
    ['Paired witness', 'witness' in enrolment && enrolment.witness],
    ['Subject', 'subject' in enrolment && enrolment.subject],
  ] as const;
  // Term and value come back together as an array, so each needs a key of its own: 'Subject' and
  // 'Subject key', for instance.
  return (
    <Folded title="Keys and witness">
      <dl class="facts">
        {facts.map(
          ([name, key]) =>
            key && [
              <dt key={name}>{name}</dt>,
              <dd key={`${name} key`} class="key">
                {key}
              </dd>,
            ],
        )}
      </dl>
    </Folded>
  );
}

/**
 * The text area is read-only, not disabled, so the command can still be selected by hand. Copying
 * starts no run in the model, which is why the button ignores `isBusy`.
 */
function Command({ text }: { readonly text: string }) {
  const field = useRef<HTMLTextAreaElement>(null);
  return (
    <Folded title="Keeper enrolment command">
      <div class="field">
        <label for="mlsWitnessCommand">
          Ask the keeper to run this on the paired Yarnel. Saving this command does not enrol you there.
        </label>
        <textarea id="mlsWitnessCommand" ref={field} rows={5} readOnly spellcheck={false} value={text} />
        <button type="button" onClick={() => field.current && void copyField(field.current)}>
          Copy enrolment command
        </button>
      </div>
    </Folded>
  );
}

/**
 * Drawn for every state except 'empty', matching the model, where clearing an empty enrolment does
 * nothing. The retirement form is an extra for fenced enrolments.
 */
function Recovery({ view, actions, isBusy }: PartProps & { readonly view: MlsAccountView }) {
  const { enrolment, check } = view;
  const subject = enrolment.state === 'fenced' ? enrolment.subject : null;
  // Both sources must agree: the enrolment is fenced with a known subject, and the latest check
  // says fenced too. Without a check, or while `retiring` is set, the form stays away.
  const mayBeRetired = subject !== null && check?.state === 'fenced' && !check.retiring;
  function submit(event: SubmitEvent): void {
    event.preventDefault();
    const form = event.currentTarget as HTMLFormElement;
    // A checkbox has the same `value` whether ticked or not, so `checked` is what must be read.
    const isSure = fieldOf(form, 'mlsWitnessRetiredAcknowledged').checked;
    actions.confirmRetired(fieldOf(form, 'mlsWitnessRetiredSubject').value, isSure);
  }
  return (
    <Folded title="Clear and recovery">
      <div class="field">
        <p class="hint">
          Clearing destroys this installation’s MLS keys and messages. It does not retire its registration on Yarnel. A
          known retirement duty is retained until it can finish.
        </p>
        <button class="danger" type="button" disabled={isBusy} onClick={actions.clear}>
          Clear local MLS keys
        </button>
        {enrolment.state === 'fenced' && subject && (
          <p class="hint">
            {enrolment.isVerified
              ? `Old subject from sealed state: ${subject}`
              : `Recorded old subject: ${subject}. Its seal is unavailable. Confirm it independently with the keeper before retirement.`}
          </p>
        )}
      </div>
      {mayBeRetired && (
        <form autocomplete="off" onSubmit={submit}>
          <div class="field">
            <p class="hint">
              First ask the keeper to retire the old subject on Yarnel. This confirmation is your assertion, not a
              signed receipt, and cannot override a retained retirement duty.
            </p>
            <label for="mlsWitnessRetiredSubject">Exact retired subject</label>
            <input id="mlsWitnessRetiredSubject" type="text" maxLength={64} autocomplete="off" spellcheck={false} />
          </div>
          <label class="choice">
            <input id="mlsWitnessRetiredAcknowledged" type="checkbox" />
            The keeper has retired this exact subject on Yarnel.
          </label>
          <div class="field">
            <button type="submit" disabled={isBusy}>
              Confirm keeper retirement
            </button>
          </div>
        </form>
      )}
    </Folded>
  );
}
