import { useState } from 'preact/hooks';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import { draft } from '../../../lib/ui/draft.ts';
import { SwitchSetting } from '../../../lib/ui/switch-setting.tsx';
import { accountWords } from '../account/account-texts.ts';
import { signInLabel } from '../account/network/network-texts.ts';
import { PersonAvatar } from '../account/profile/person-avatar.tsx';
import { shortNpub } from '../account/short-npub.ts';
import type { SettingsPageProps } from './pages.ts';
import { SettingsRow } from './setting-rows.tsx';

export const AccountPage = (props: SettingsPageProps) => (
  <>
    <WhoIsHere {...props} />
    <Personas {...props} />
    <PrivateMessages {...props} />
    <MoreForAccount {...props} />
    <NameInRooms {...props} />
    <ThisBrowser {...props} />
  </>
);

function WhoIsHere({ people }: SettingsPageProps) {
  const { pubkey, connected, name, picture, network } = people.shown();
  const { signIn, signOut } = people.actions;
  const [lead, help] = accountWords(network, people.account.current?.signer.capabilities ?? null);
  const words = (
    <p class="rows-text">
      <span id="accountLead">{lead}</span> <span id="accountHelp">{help}</span>
    </p>
  );
  if (pubkey === null) {
    return (
      <section class="rows" aria-labelledby="accountHeading">
        <div class="setting">
          <h2 id="accountHeading">Keep your rooms with you</h2>
          <button id="signIn" class="primary" type="button" onClick={signIn}>
            {signInLabel(network)}
          </button>
        </div>
        {words}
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
      {connected ? (
        words
      ) : (
        <div class="setting">
          <p class="hint">Not connected. Your rooms go on for now.</p>
          <button type="button" onClick={signIn}>
            Sign in again
          </button>
        </div>
      )}
    </section>
  );
}

function Personas({ people }: SettingsPageProps) {
  const others = people.otherPersonas();
  if (others.length === 0 && people.shown().pubkey === null) return null;
  return (
    <section class="rows" aria-labelledby="personasHeading">
      <div class="rows-head">
        <h2 id="personasHeading">Personas</h2>
        <button id="accountPersonas" class="link-button" type="button" onClick={people.actions.switchPersona}>
          Switch persona…
        </button>
      </div>
      {others.length === 0 ? (
        <p class="rows-text">Each persona has rooms and a name of its own.</p>
      ) : (
        <ul>
          {others.map((persona) => (
            <li key={persona.pubkey} class="row">
              <PersonAvatar pubkey={persona.pubkey} name={persona.label} picture={null} />
              <span class="row-title" dir="auto">
                {persona.label}
              </span>
              {persona.label !== shortNpub(persona.pubkey) && (
                <span class="row-line key">{shortNpub(persona.pubkey)}</span>
              )}
              <button
                class="row-end"
                type="button"
                aria-label={`Remove ${persona.label}`}
                onClick={() => people.removePersona(persona)}
              >
                Remove…
              </button>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}

function PrivateMessages({ people, network, inbox, openInboxRelays, extensionMessages, change }: SettingsPageProps) {
  if (people.shown().pubkey === null) return null;
  const others = extensionMessages();
  return (
    <section class="rows" aria-labelledby="privateMessagesHeading">
      <div class="rows-head">
        <h2 id="privateMessagesHeading">Private messages</h2>
        <button
          id="dmRelaySettingsOpen"
          class="link-button"
          type="button"
          disabled={!network.nostr || !people.account.current}
          onClick={openInboxRelays}
        >
          Inbox relays…
        </button>
      </div>
      <SwitchSetting
        id="nostrInboxSwitch"
        label="Nostr inbox on this device"
        isOn={inbox.isOn}
        disabled={!network.nostr}
        choose={(on) => change(() => inbox.choose(on))}
      />
      {others.length > 0 && (
        <div class="settings-buttons">
          {others.map(({ id, label, open }) => (
            <button key={id} id={id} type="button" disabled={!network.nostr} onClick={open}>
              {label}
            </button>
          ))}
        </div>
      )}
    </section>
  );
}

const MoreForAccount = ({ people, open }: SettingsPageProps) =>
  people.shown().pubkey !== null && (
    <div class="rows">
      <SettingsRow
        id="moreNostr"
        icon="fetch"
        title="More for your Nostr account"
        line="Bring your history home, and search it"
        opens="moreNostr"
        onClick={() => open('moreNostr')}
      />
    </div>
  );

const ThisBrowser = ({ people }: SettingsPageProps) => (
  <section class="rows" aria-labelledby="forgetHeading">
    <div class="setting">
      <h2 id="forgetHeading">This browser</h2>
      <button id="forgetBrowser" class="danger" type="button" onClick={people.forgetBrowser}>
        Forget this browser
      </button>
      <p class="hint">
        Removes your rooms, their keys and history, and your settings here. Relays and other people’s devices keep what
        they have.
      </p>
    </div>
  </section>
);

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
