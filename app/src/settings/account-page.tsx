import { useState } from 'preact/hooks';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import { draft } from '../../../lib/ui/draft.ts';
import { signInLabel } from '../account/network/network-texts.ts';
import { PersonAvatar } from '../account/profile/person-avatar.tsx';
import { shortNpub } from '../account/short-npub.ts';
import { SettingsRow } from './setting-rows.tsx';
import type { SettingsPageProps } from './settings-pane.tsx';

export const AccountPage = (props: SettingsPageProps) => (
  <>
    <WhoIsHere {...props} />
    <NameInRooms {...props} />
  </>
);

function WhoIsHere({ people }: SettingsPageProps) {
  const { pubkey, connected, name, picture, network } = people.shown();
  const { signIn, signOut, switchPersona } = people.actions;
  if (pubkey === null) {
    return (
      <section class="rows" aria-labelledby="accountHeading">
        <div class="setting">
          <h2 id="accountHeading">Keep your rooms with you</h2>
          <button id="signIn" class="primary" type="button" onClick={signIn}>
            {signInLabel(network)}
          </button>
        </div>
      </section>
    );
  }
  const key = shortNpub(pubkey);
  return (
    <section class="rows" aria-labelledby="accountHeading">
      <div class="rows-head">
        <h2 id="accountHeading">Your Nostr account</h2>
      </div>
      <div id="accountProfile" class="row">
        <PersonAvatar pubkey={pubkey} name={name ?? key} picture={picture} />
        <span class="row-title" dir="auto">
          {name ?? key}
        </span>
        <span class="row-line key">{key}</span>
        <button id="signOut" class="row-end" type="button" onClick={signOut}>
          Sign out
        </button>
      </div>
      {!connected && (
        <div class="setting">
          <p class="hint">Not connected. Your rooms go on for now.</p>
          <button type="button" onClick={signIn}>
            Sign in again
          </button>
        </div>
      )}
      <SettingsRow
        id="accountPersonas"
        icon="people"
        title="Switch persona…"
        line="Each has rooms and a name of its own"
        onClick={switchPersona}
      />
    </section>
  );
}

type Answer = { readonly text: string; readonly isProblem: boolean };

function NameInRooms({ people, rename, change }: SettingsPageProps) {
  const [answer, setAnswer] = useState<Answer | null>(null);
  const save = (event: SubmitEvent) => {
    event.preventDefault();
    const field = (event.currentTarget as HTMLFormElement).elements.namedItem('guestName') as HTMLInputElement;
    const name = sanitiseDisplayName(field.value);
    if (!name) {
      setAnswer({ text: 'Enter a name.', isProblem: true });
      field.focus();
      return;
    }
    change(() => {
      rename(name);
      setAnswer({ text: 'Name updated.', isProblem: false });
    });
  };
  return (
    <form class="rows" noValidate autocomplete="off" onSubmit={save}>
      <div class="field">
        <label for="guestName">Your name in rooms</label>
        <div class="with-button">
          <input
            ref={draft(people.current.name() ?? '')}
            id="guestName"
            name="guestName"
            dir="auto"
            aria-invalid={answer?.isProblem}
            aria-describedby="guestNameStatus"
            onInput={() => setAnswer(null)}
          />
          <button id="saveGuestName" type="submit">
            Save
          </button>
        </div>
        <p id="guestNameStatus" class={answer?.isProblem ? 'error' : 'hint'} role="status">
          {answer?.text}
        </p>
      </div>
    </form>
  );
}
