import type { PersonaRow, PersonasModel } from './personas-model.ts';
import { PersonAvatar } from './profile/person-avatar.tsx';

type PersonasProps = PersonasModel & {
  /** Whose signer is being asked. */
  readonly connecting: PersonaRow | null;
  /** The list cannot be changed for the moment. */
  readonly busy: boolean;
  readonly problem: string | null;
  switchTo(persona: PersonaRow): void;
  add(label: string): void;
  close(): void;
};

/** The people that somebody can be on this device. */
export function PersonasView({
  current,
  note,
  canReconnect,
  others,
  connecting,
  busy,
  problem,
  ...actions
}: PersonasProps) {
  const add = (event: SubmitEvent) => {
    event.preventDefault();
    actions.add((event.currentTarget as HTMLFormElement).querySelector('input')?.value ?? '');
  };
  return (
    <div class="sheet-body">
      <h2 id="personasTitle">Personas</h2>
      <p class="hint">Each persona is a Nostr account with rooms and a name of its own.</p>
      {current && (
        <section id="personaCurrent" class="persona" aria-label="Current persona">
          <PersonaName {...current} detail={canReconnect ? 'Not connected' : 'You are here'} />
          {canReconnect && (
            <button id="reconnectPersona" type="button" disabled={busy} onClick={() => actions.switchTo(current)}>
              Reconnect
            </button>
          )}
        </section>
      )}
      {note && <p class="hint">{note}</p>}
      {others.length > 0 && (
        <section id="personaSwitch" class="field">
          <h3 class="label">Switch to</h3>
          <div id="personaChoices" class="persona-choices">
            {others.map((persona) => (
              <button
                key={persona.pubkey}
                type="button"
                class="persona"
                data-persona={persona.pubkey}
                aria-busy={connecting?.pubkey === persona.pubkey}
                aria-disabled={busy}
                onClick={() => busy || actions.switchTo(persona)}
              >
                <PersonaName {...persona} detail={persona.wasLastInRoom ? 'Last used in this room' : null} />
              </button>
            ))}
          </div>
        </section>
      )}
      <form autocomplete="off" onSubmit={add}>
        <div class="field">
          <label for="personaLabel">Name of a new persona (optional)</label>
          <input id="personaLabel" maxLength={64} readOnly={busy} />
        </div>
        <p id="personasStatus" class={problem ? 'error' : 'hint'} role="status">
          {problem ?? (connecting && `Connecting ${connecting.label}…`)}
        </p>
        <div class="sheet-buttons">
          <button id="personasClose" type="button" onClick={actions.close}>
            {connecting ? 'Cancel' : 'Close'}
          </button>
          <button id="addPersona" type="submit" class="primary" disabled={busy}>
            Add a persona
          </button>
        </div>
      </form>
    </div>
  );
}

const PersonaName = ({ pubkey, label, key, detail }: PersonaRow & { readonly detail: string | null }) => (
  <>
    <PersonAvatar pubkey={pubkey} name={label} picture={null} />
    <span class="persona-name">
      <strong dir="auto">{label}</strong>
      {(key ?? detail) && <span>{[key, detail].filter(Boolean).join(' · ')}</span>}
    </span>
  </>
);
