/*
 * Opens the personas as a sheet whose state is made anew with each opening. The sheet gets a
 * function that builds the view from the current variables, so whatever changes one of them has to
 * ask for a redraw. Switching and adding share one path that allows a single change at a time,
 * shows an error as the problem and closes the sheet on success.
 */
import { messageOf } from '../../../lib/message-of.ts';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { personName } from '../records/person-name.ts';
import type { AccountContext } from './account-context.ts';
import type { OwnRecords } from './own-records.ts';
import type { Personas } from './personas.ts';
import { joinedAt, type PersonaRow, personasModel } from './personas-model.ts';
import { PersonasView } from './personas-view.tsx';
import type { PersonaSelection, SignerPersonas } from './signer-personas.ts';

export type PersonasDialogNeeds = {
  readonly account: AccountContext;
  readonly records: OwnRecords;
  readonly saved: Pick<SignerPersonas, 'selection'>;
  readonly personas: Pick<Personas, 'add' | 'switchTo'>;
  /** The room at whose door the person stands. */
  roomAtDoor(): string | null;
};

const UNAVAILABLE = 'Saved signer connections are unavailable.';

/** Lets somebody change who they are on this device. */
export function openPersonas(document: Document, needs: PersonasDialogNeeds): void {
  openSheet(document, {
    id: 'personasDialog',
    label: 'personasTitle',
    focus: '#personasClose',
    closedBy: 'closerequest',
    view: (sheet) => personasIn(sheet, needs),
  });
}

/**
 * Runs once per sheet: it sets up the state and starts reading. The function that it returns does
 * the drawing.
 */
function personasIn(sheet: Sheet, { account, records, saved, personas, roomAtDoor }: PersonasDialogNeeds) {
  let selection: PersonaSelection | null = null;
  // Kept apart from the persona being connected, because adding one is a change as well but has no
  // row to show.
  let isChanging = false;
  /** Whose signer is being asked. */
  let connecting: PersonaRow | null = null;
  let problem: string | null = null;

  // Set before the first wait, the flag turns away a second click. Every error is caught, so the
  // lines that reset the state are reached after a failure too.
  async function change(persona: PersonaRow | null, work: () => Promise<object | null>): Promise<void> {
    if (isChanging || account.busy) return;
    isChanging = true;
    connecting = persona;
    problem = null;
    sheet.redraw();
    try {
      // A null result keeps the sheet open and shows no problem.
      if (await work()) sheet.close();
    } catch (error) {
      problem = messageOf(error);
    }
    isChanging = false;
    connecting = null;
    sheet.redraw();
  }

  const switchTo = (persona: PersonaRow) =>
    void change(persona, async () => {
      const switched = await personas.switchTo(persona.pubkey, sheet.signal);
      // Has to come before the next test: this answer is a text and would count as success there,
      // which would close the sheet.
      if (switched === 'stays') return null;
      // Without a result, a sheet that is no longer current ends quietly. Only one that is still
      // there gets the error.
      if (switched || !sheet.current()) return switched;
      throw new Error(`Could not reconnect ${persona.label}. Open your signer or add this persona again.`);
    });
  const add = (label: string) => void change(null, () => personas.add(label));

  async function readSelection(): Promise<void> {
    try {
      selection = await saved.selection();
    } catch (error) {
      console.warn('The saved personas could not be read:', error);
      problem = UNAVAILABLE;
    }
    sheet.redraw();
  }

  // What the subscription returns is handed to the sheet's closing, so that account changes stop
  // asking for redraws of a sheet that is gone.
  sheet.onClose(account.onChange(sheet.redraw));
  void readSelection();
  return () => {
    // Read afresh at each drawing, so a change of account shows up with the next redraw.
    const state = { account: account.remembered, connected: account.current !== null, selection };
    // Asked once per drawing, so that all personas are compared for the same room.
    const roomId = roomAtDoor();
    return (
      <PersonasView
        {...personasModel({
          ...state,
          nameOf: (pubkey) => personName(records.of(pubkey), pubkey),
          joinedAt: (pubkey) => joinedAt(records, roomId, pubkey),
        })}
        connecting={connecting}
        busy={account.busy || isChanging}
        problem={problem}
        switchTo={switchTo}
        add={add}
        close={sheet.close}
      />
    );
  };
}
