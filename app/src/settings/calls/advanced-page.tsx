/*
 * Draws two text fields for STUN addresses, one for this device's own calls and one for the links
 * of rooms started here. Both use the same field component and differ in the storage record they
 * are given. The stored addresses are read anew at each render; a change is parsed, saved and
 * written back into the input, and the state update then renders the status line from the store
 * again.
 */
import { useState } from 'preact/hooks';
import {
  NEW_ROOM_STUN_RECORD,
  parseStunAddresses,
  readStunOverride,
  STUN_RECORD,
  type StunRecord,
  saveStunOverride,
} from '../../../../lib/calls/ice/stun-list.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { SettingsPageProps } from '../pages.ts';
import { hostOf, programStun } from './route-summary.ts';

const NOT_KEPT = 'This browser would not save it. Check its storage settings and try again.';

export const CallAdvancedPage = ({ store, stunServers }: SettingsPageProps) => (
  <div class="rows">
    <StunField
      id="callStun"
      label="Your STUN server"
      record={STUN_RECORD}
      store={store}
      status={([first]) =>
        first ? `Using your STUN server: ${hostOf(first)}.` : `Using ${programStun(stunServers).words}.`
      }
      hint={`STUN helps a call find a direct path. Calls use the call relay’s STUN server when it supplies a login, or ${programStun(stunServers).words} otherwise. Enter your own to replace these, for example stun:stun.example.org:3478. Kept on this device and never added to room links.`}
    />
    <StunField
      id="iceServers"
      label="STUN servers for new rooms"
      record={NEW_ROOM_STUN_RECORD}
      store={store}
      hint="Rooms you start put these addresses in their link, so everyone who joins uses them. Separate addresses with commas."
    />
  </div>
);

type StunFieldProps = Pick<SettingsPageProps, 'store'> & {
  readonly id: string;
  readonly label: string;
  readonly record: StunRecord;
  readonly hint: string;
  /** What the addresses come to. */
  status?(kept: readonly string[]): string;
};

function StunField({ id, label, record, store, hint, status }: StunFieldProps) {
  // An object rather than a bare string, so that every say() passes a new reference and renders
  // again. After two good saves in a row problem is null both times, yet kept has to be read again
  // for the status line.
  const [{ problem }, say] = useState<{ readonly problem: string | null }>({ problem: null });
  const kept = readStunOverride(store, record);

  function choose(field: HTMLInputElement): void {
    let addresses: readonly string[];
    try {
      addresses = parseStunAddresses(field.value);
    } catch (error) {
      // Unparsable text ends here: the input keeps what was typed, the store is untouched and the
      // parser's own message is shown.
      say({ problem: messageOf(error) });
      return;
    }
    try {
      saveStunOverride(store, addresses, record);
      field.value = addresses.join(', ');
      say({ problem: null });
    } catch (error) {
      console.warn('The STUN servers could not be kept:', error);
      // The render compares problem with this constant, so a storage failure shows an error
      // without marking the addresses as invalid.
      say({ problem: NOT_KEPT });
    }
  }

  return (
    <div class="field">
      <label for={id}>{label}</label>
      <input
        id={id}
        defaultValue={kept.join(', ')}
        placeholder="stun:stun.example.org:3478"
        spellcheck={false}
        autocomplete="off"
        aria-invalid={problem !== null && problem !== NOT_KEPT}
        aria-describedby={`${id}Status ${id}Hint`}
        onChange={({ currentTarget }) => choose(currentTarget)}
      />
      <p id={`${id}Status`} class={problem ? 'error' : 'hint'} role="status">
        {problem ?? status?.(kept)}
      </p>
      <p id={`${id}Hint`} class="hint">
        {hint}
      </p>
    </div>
  );
}
