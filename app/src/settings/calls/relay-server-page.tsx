/*
 * Edits, imports, tests and removes the relay server saved on this device. The inputs are
 * uncontrolled: their text lives in the form, is read through the helpers of the relay form
 * module, and is written back by fill. The saved settings are read from the store at each render
 * and decide which buttons show. Saving, removing, importing, testing and typing all call stopTest
 * first, so a test result can't be shown for settings that have since changed. A test runs on the
 * saved settings and is refused while the form differs from them.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import { testRelayServer } from '../../../../lib/calls/ice/relay-check.ts';
import { NO_RELAY_FILE, readCallRelayFile } from '../../../../lib/calls/ice/relay-file.ts';
import {
  LONGEST_RELAY_TEXT,
  loadCallRelayServer,
  type RelayServerSettings,
  saveCallRelayServer,
} from '../../../../lib/calls/ice/turn-settings.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { AS_TYPED, PasswordInput } from '../../../../lib/ui/password-input.tsx';
import type { SettingsPageProps } from '../pages.ts';
import {
  hasStandby,
  RELAY_FIELDS,
  type RelayField,
  type RelayFields,
  readRelayFields,
  refusedFields,
  writeRelayFields,
} from './relay-server-form.ts';
import { hostOf } from './route-summary.ts';

/**
 * Status and refusal share one state so that each message replaces the other. A refusal also
 * carries the names of the fields to mark as invalid.
 */
type Said = {
  readonly status: string;
  readonly refusal: { readonly text: string; readonly fields: readonly RelayField[] } | null;
};

const NOT_SAVED = 'The relay server could not be saved. Check browser storage and try again.';
const NOT_REMOVED = 'The relay server could not be removed. Check browser storage and try again.';

export function RelayServerPage({ store, clock, dialogs }: SettingsPageProps) {
  const [{ status, refusal }, say] = useState<Said>({ status: '', refusal: null });
  const [test, setTest] = useState<AbortController | null>(null);
  const form = useRef<HTMLFormElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  // Null means nothing is saved, undefined that something is saved but can't be read. Test needs
  // real settings, whereas Remove is offered for undefined as well, so unreadable data can be
  // deleted. After a save, the state update from say() is what brings this up to date.
  const kept = readKept();
  // This cleanup is what aborts a test. Nothing else calls abort: setTest with null or a new
  // controller renders again, and the old controller is then aborted here, as it is when the page
  // closes.
  useEffect(() => () => test?.abort(), [test]);

  /** `undefined` when there is one that cannot be read. */
  function readKept(): RelayServerSettings | null | undefined {
    try {
      return loadCallRelayServer(store);
    } catch {
      return undefined;
    }
  }

  const tell = (text: string) => say({ status: text, refusal: null });
  // Finds an input by its name attribute, so RelayInput must use the names in RELAY_FIELDS. The
  // form has to be mounted, since reading value from a missing field throws; code that resumes
  // after an await checks form.current first.
  const fieldOf = (name: RelayField) => form.current?.elements.namedItem(name) as HTMLInputElement;
  const fields = () => Object.fromEntries(RELAY_FIELDS.map(({ name }) => [name, fieldOf(name).value])) as RelayFields;

  function fill(settings: RelayServerSettings | null): void {
    // Sets value directly, because the inputs keep their own text once edited. Setting it from
    // code fires no input event, so the form's onInput handler does not run and stopTest is not
    // called.
    for (const [name, text] of Object.entries(writeRelayFields(settings))) fieldOf(name as RelayField).value = text;
    openStandby();
  }

  /** What is filled in there must be seen. */
  function openStandby(): void {
    const standby = form.current?.querySelector('details');
    if (standby && hasStandby(fields())) standby.open = true;
  }

  /** What is tested is no longer what stands here. */
  function stopTest(): void {
    // Runs on every keystroke as well. It clears a refusal at once but keeps the present status,
    // unless a test was running.
    say({ status: test ? 'Relay test stopped.' : status, refusal: null });
    setTest(null);
  }

  function save(event: SubmitEvent): void {
    event.preventDefault();
    stopTest();
    try {
      // Empty fields throughout read as null, so saving an emptied form removes the relay. That is
      // why the message below has two versions.
      const settings = readRelayFields(fields());
      saveCallRelayServer(store, settings);
      // Writes the parsed settings back, so the form shows what was stored and not what was typed.
      fill(settings);
      tell(
        settings ? 'Saved. Leave and reopen a room to use it.' : 'Removed. Leave and reopen a room to stop using it.',
      );
    } catch (error) {
      const text = messageOf(error);
      // An empty result means that the error is not about the fields, such as a failure to store.
      // Only then is it logged and replaced by the general sentence; a field error shows its own
      // text.
      const refused = refusedFields(text, fields());
      if (refused.length === 0) console.warn('The relay server could not be saved:', error);
      say({ status: '', refusal: { text: refused.length > 0 ? text : NOT_SAVED, fields: refused } });
      // A refused standby field could otherwise sit unseen inside the closed section.
      openStandby();
    }
  }

  async function remove(): Promise<void> {
    stopTest();
    const isSure = await dialogs.confirmAction({
      title: 'Remove this relay server?',
      message:
        'The saved relay addresses and logins are deleted from this device. Your calls stop using them the next time you open a room.',
      confirmLabel: 'Remove',
      danger: true,
    });
    // The page may have been left while the question was open. In that case nothing is removed,
    // even if the answer was yes.
    if (!isSure || !form.current) return;
    try {
      saveCallRelayServer(store, null);
      fill(null);
      tell('Removed. Leave and reopen a room to stop using it.');
      // The Remove button goes away once nothing is saved, so focus is moved to a field that
      // stays.
      fieldOf('addresses').focus();
    } catch (error) {
      console.warn('The relay server could not be removed:', error);
      tell(NOT_REMOVED);
    }
  }

  async function importFile(field: HTMLInputElement): Promise<void> {
    const [file] = field.files ?? [];
    // Browsers fire no change event when the same file is picked twice in a row. Clearing the
    // input allows that, and the file taken above stays readable.
    field.value = '';
    if (!file) return;
    stopTest();
    try {
      // The size is checked before the content is read, so an oversized file is never loaded into
      // memory. The error thrown only leads to the catch, which shows the same sentence for every
      // failure.
      if (file.size > LONGEST_RELAY_TEXT) throw new Error(NO_RELAY_FILE);
      const settings = readCallRelayFile(await file.text());
      // Reading takes time, and the form may be gone by then; fill needs its inputs.
      if (!form.current) return;
      fill(settings);
      tell('File imported. Check the addresses, then save. Nothing has been sent or saved yet.');
    } catch {
      tell(NO_RELAY_FILE);
    }
  }

  async function runTest(): Promise<void> {
    stopTest();
    if (!kept) return tell('Save a relay server before testing it.');
    // The test uses what is saved. Without this check, someone could edit an address and take a
    // pass for the old one as a pass for the new one.
    if (!isAsKept(kept)) return tell('Save your changes first, so the test uses the addresses shown here.');
    const running = new AbortController();
    setTest(running);
    tell('Testing your relay…');
    const { standby } = kept;
    // Success gives null and failure gives the error's message, so the ?? below reaches the
    // success sentence only when both relays passed.
    const answer = await testBoth(kept, running.signal).catch(messageOf);
    // An aborted test says nothing: whatever stopped it has set its own status, and a newer
    // controller may be in place that must not be cleared.
    if (running.signal.aborted) return;
    setTest(null);
    tell(
      answer ??
        (standby
          ? 'Test data passed through both relays on this device.'
          : 'Test data passed through your relay. This checks this device, not a call with someone else.'),
    );
  }

  async function testBoth(server: RelayServerSettings, signal: AbortSignal): Promise<null> {
    await testRelayServer(server, clock, signal);
    // The relays are tested one after the other under the same signal. If the primary fails, its
    // error ends the run and the standby is not tried.
    if (server.standby) await testRelayServer(server.standby, clock, signal);
    return null;
  }

  function isAsKept(server: RelayServerSettings): boolean {
    try {
      // Compares what the fields parse to, not their raw text. The order of addresses and of
      // object keys counts in JSON, so a parser that listed its keys differently from the stored
      // object would make every form look changed.
      return JSON.stringify(readRelayFields(fields())) === JSON.stringify(server);
    } catch {
      // Fields that can't be parsed can't match what is saved, so the person is asked to save
      // first and sees the exact refusal there.
      return false;
    }
  }

  // Settings that can't be read give empty fields, as if nothing were saved; the status line tells
  // the two apart.
  const texts = writeRelayFields(kept ?? null);
  const fieldsOf = (wanted: 'primary' | 'standby') =>
    RELAY_FIELDS.filter(({ relay }) => relay === wanted).map(({ name, label }) => (
      <RelayInput
        key={name}
        name={name}
        label={label}
        text={texts[name]}
        isWrong={refusal?.fields.includes(name) === true}
      />
    ));
  return (
    <>
      {kept && (
        <div class="rows">
          <div class="setting">
            <h2>Set up: {hostOf(kept.urls[0] ?? '')}</h2>
            <p class="hint">Your calls use it when they can’t connect directly.</p>
          </div>
        </div>
      )}
      <p class="hint">
        A call relay you run or rent, for calls that can’t connect directly. Set it on each device that needs it.
      </p>
      <form ref={form} class="rows" onSubmit={save} onInput={stopTest} noValidate>
        <div class="settings-buttons">
          <button type="button" onClick={() => picker.current?.click()}>
            Import a connection file…
          </button>
          <input
            ref={picker}
            type="file"
            accept=".json,application/json"
            hidden
            onChange={({ currentTarget }) => void importFile(currentTarget)}
          />
        </div>
        <p class="hint">The file holds a password. Keep it private.</p>
        {fieldsOf('primary')}
        <details open={kept?.standby !== undefined}>
          <summary>Standby relay</summary>
          <p class="hint">
            Used if the primary relay fails during a Hide my IP call. Enter the standby operator’s own addresses and
            login.
          </p>
          {fieldsOf('standby')}
        </details>
        {refusal && (
          <p class="error" role="alert">
            {refusal.text}
          </p>
        )}
        <div class="settings-buttons">
          <button class="primary" type="submit">
            Save
          </button>
          {kept && (
            <button type="button" disabled={test !== null} onClick={() => void runTest()}>
              Test
            </button>
          )}
          {kept !== null && (
            <button type="button" onClick={() => void remove()}>
              Remove…
            </button>
          )}
        </div>
        <p class="hint" role="status">
          {status || (kept === undefined && 'The saved relay server can’t be read. Save it again or remove it.')}
        </p>
      </form>
      <p class="hint">
        Testing sends data through each saved relay. Each sees your IP address and its own login. No camera or
        microphone is used.
      </p>
      <p class="hint">
        Saved on this device. Room links exclude relay passwords. A relay sees your IP address and when and how much you
        call. WebRTC encrypts what you say.
      </p>
      {kept && <p class="hint">After a change, leave and reopen a room to use it.</p>}
    </>
  );
}

type RelayInputProps = {
  readonly name: RelayField;
  readonly label: string;
  readonly text: string;
  readonly isWrong: boolean;
};

function RelayInput({ name, label, text, isWrong }: RelayInputProps) {
  // One name serves as id, for the label, and as name, for fieldOf. The text is only the default
  // value, so rendering again does not overwrite what someone is typing.
  const attributes = { id: name, name, defaultValue: text, 'aria-invalid': isWrong, autocomplete: 'off' } as const;
  return (
    <div class="field">
      <label for={name}>{label}</label>
      {/password/i.test(name) ? <PasswordInput {...attributes} /> : <input {...AS_TYPED} {...attributes} />}
      {name === 'addresses' && <p class="hint">They start with turn: or turns:. Separate them with commas.</p>}
    </div>
  );
}
