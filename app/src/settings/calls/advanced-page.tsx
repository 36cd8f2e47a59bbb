import { useState } from 'preact/hooks';
import { parseStunAddresses, readStunOverride, saveStunOverride } from '../../../../lib/calls/ice/stun-list.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { SettingsPageProps } from '../pages.ts';
import { hostOf } from './route-summary.ts';

const NOT_KEPT = 'This browser would not save it. Check its storage settings and try again.';

export function CallAdvancedPage({ store }: SettingsPageProps) {
  const [{ problem }, say] = useState<{ readonly problem: string | null }>({ problem: null });
  const kept = readStunOverride(store);

  function choose(field: HTMLInputElement): void {
    let addresses: readonly string[];
    try {
      addresses = parseStunAddresses(field.value);
    } catch (error) {
      say({ problem: messageOf(error) });
      return;
    }
    try {
      saveStunOverride(store, addresses);
      field.value = addresses.join(', ');
      say({ problem: null });
    } catch (error) {
      console.warn('The STUN servers could not be kept:', error);
      say({ problem: NOT_KEPT });
    }
  }

  const [first] = kept;
  const inUse = first ? `Using your STUN server: ${hostOf(first)}.` : "Using Cloudflare's public STUN server.";
  return (
    <div class="rows">
      <div class="field">
        <label for="callStun">Your STUN server</label>
        <input
          id="callStun"
          defaultValue={kept.join(', ')}
          placeholder="stun:stun.example.org:3478"
          spellcheck={false}
          autocomplete="off"
          aria-invalid={problem !== null && problem !== NOT_KEPT}
          aria-describedby="callStunStatus callStunHint"
          onChange={({ currentTarget }) => choose(currentTarget)}
        />
        <p id="callStunStatus" class={problem ? 'error' : 'hint'} role="status">
          {problem ?? inUse}
        </p>
        <p id="callStunHint" class="hint">
          STUN helps a call find a direct path. Calls use the call relay's STUN server when it supplies a login, or
          Cloudflare's public STUN server otherwise. Enter your own to replace these, for example
          stun:stun.example.org:3478. Kept on this device and never added to room links.
        </p>
      </div>
    </div>
  );
}
