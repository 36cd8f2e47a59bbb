/*
 * Draws the list of personas as a form within a sheet page: the current one, the others to switch
 * to, and a field for the name of a new one. It keeps no state of its own. What it shows comes in
 * through its props, and clicks and the submit go out through three callbacks. While the list is
 * busy, adding, reconnecting and switching are blocked, but closing stays possible and reads
 * "Cancel" while a signer is being asked.
 */
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { PersonaRow, PersonasModel } from './personas-model.ts';
import { PersonAvatar } from './profile/person-avatar.tsx';

/**
 * The model's fields are spread in beside these. The component names each value that it shows and
 * gathers the rest, the callbacks, as its actions.
 */
type PersonasProps = PersonasModel & {
  /** Whose signer is being asked. */
  readonly connecting: PersonaRow | null;
  /** The list cannot be changed for the moment. */
  readonly busy: boolean;
  /**
   * Takes precedence over the "Connecting…" text in the status line, and gives that line its error
   * style.
   */
  readonly problem: string | null;
  /**
   * Serves the reconnect button too, which passes the current persona.
   */
  switchTo(persona: PersonaRow): void;
  /**
   * The label is empty when the person typed no name.
   */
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
  // Runs for the button and for Enter in the name field. While busy the submit button is disabled,
  // and the browser then does not submit on Enter either.
  const add = (event: SubmitEvent) => {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    // Reads the first input of the form, which is the name field, so another input placed above it
    // would be taken instead. The typed text lives in the element and not in the props, so redraws
    // do not have to carry it.
    actions.add((event.currentTarget as HTMLFormElement).querySelector('input')?.value ?? '');
  };
  // The buttons of the other personas are only marked as disabled, and their click handler checks
  // for busy itself. That way a pressed button keeps the focus while its signer is asked, which a
  // truly disabled one could lose.
  return (
    <form autocomplete="off" onSubmit={add}>
      <SheetPage
        id="personasTitle"
        title="Personas"
        close={actions.close}
        buttons={
          <>
            <button id="personasClose" type="button" onClick={actions.close}>
              {connecting ? 'Cancel' : 'Close'}
            </button>
            <button id="addPersona" type="submit" class="primary" disabled={busy}>
              Add a persona
            </button>
          </>
        }
      >
        <p class="hint">Each persona is a Nostr account with rooms and a name of its own.</p>
        {current && (
          <section id="personaCurrent" class="row" aria-label="Current persona">
            <PersonaName {...current} detail={canReconnect ? 'Not connected' : 'You are here'} />
            {canReconnect && (
              <button
                id="reconnectPersona"
                class="row-end"
                type="button"
                disabled={busy}
                onClick={() => actions.switchTo(current)}
              >
                Reconnect
              </button>
            )}
          </section>
        )}
        {note && <p class="hint">{note}</p>}
        {others.length > 0 && (
          <section id="personaSwitch" class="field">
            <h3 class="label">Switch to</h3>
            <div id="personaChoices">
              {others.map((persona) => (
                <button
                  key={persona.pubkey}
                  type="button"
                  class="row"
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
        <div class="field">
          <label for="personaLabel">Name of a new persona (optional)</label>
          <input id="personaLabel" maxLength={64} readOnly={busy} />
        </div>
        <p id="personasStatus" class={problem ? 'error' : 'hint'} role="status">
          {problem ?? (connecting && `Connecting ${connecting.label}…`)}
        </p>
      </SheetPage>
    </form>
  );
}

/**
 * The direction follows the label's own script, so a name written from right to left reads
 * properly. With nothing to add about the persona, the second line is left out.
 */
const PersonaName = ({ pubkey, label, key, detail }: PersonaRow & { readonly detail: string | null }) => (
  <>
    <PersonAvatar pubkey={pubkey} name={label} picture={null} />
    <span class="row-title" dir="auto">
      {label}
    </span>
    {(key ?? detail) && <span class="row-line">{[key, detail].filter(Boolean).join(' · ')}</span>}
  </>
);
