/*
 * Runs the personas dialog on a dialog element that the page already has, and which serves for
 * every opening. State lives in a few variables, and each change to them is followed by a full
 * drawing. Switching and adding go through one runner that lets a single attempt through at a
 * time, and closing the dialog aborts the signal of that attempt.
 */
import { render } from 'preact';
import { messageOf } from '../../../lib/message-of.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import { isJoinedAs } from '../records/saved-rooms.ts';
import type { AccountContext } from './account-context.ts';
import { guestName } from './guest-name.ts';
import type { OwnRecords } from './own-records.ts';
import type { Personas } from './personas.ts';
import { type PersonaRow, personasModel } from './personas-model.ts';
import { drawPersonas } from './personas-view.tsx';
import type { PersonaSelection, SignerPersonas } from './signer-personas.ts';

export type PersonasDialogNeeds = {
  /** `personasDialog` of the page's own markup. */
  readonly dialog: HTMLDialogElement;
  readonly account: AccountContext;
  readonly records: OwnRecords;
  readonly saved: Pick<SignerPersonas, 'selection'>;
  readonly personas: Pick<Personas, 'add' | 'switchTo'>;
  /** The room at whose door the person stands. */
  roomAtDoor(): string | null;
  /** The button that the dialog belongs to, since the menu in between is gone. */
  opener(): HTMLElement | null;
};

const UNAVAILABLE = 'Saved signer connections are unavailable.';

/** Gives what opens the dialog. */
export function createPersonasDialog(needs: PersonasDialogNeeds): () => void {
  const { dialog, account, records, personas } = needs;
  // Survives closing, so the next opening shows the list read last until the new reading is there.
  let selection: PersonaSelection | null = null;
  // Not null while an attempt runs. Its persona is null when one is being added, as there is no
  // row to name yet.
  let connecting: { readonly persona: PersonaRow | null; readonly end: AbortController } | null = null;
  let problem: string | null = null;

  // Account changes call this at any time. Closing has emptied the element, so drawing into a
  // closed dialog would fill it again.
  function draw(): void {
    if (!dialog.open) return;
    const state = { account: account.remembered, connected: account.current !== null, selection };
    const persona = connecting?.persona;
    drawPersonas(
      dialog,
      {
        ...personasModel({ ...state, nameOf: (pubkey) => guestName(records.of(pubkey)), joinedAt }),
        connecting: persona?.pubkey ?? null,
        busy: account.busy || connecting !== null,
        status: persona ? `Connecting ${persona.label}…` : null,
        problem,
      },
      { switchTo, add: (label) => void run(null, () => personas.add(label)), close: () => dialog.close() },
    );
  }

  // Until accounts have records of their own, each key gets the same shared ones. The check
  // against the key then keeps one saved room from counting for every persona.
  function joinedAt(pubkey: string): number | null {
    const roomId = needs.roomAtDoor();
    const room = roomId === null ? null : loadSavedRoom(records.of(pubkey), roomId);
    return room && room.endedAt === undefined && isJoinedAs(room, pubkey) ? (room.joinedAt ?? null) : null;
  }

  // No account after an abort means that the person closed the dialog, which needs no message. No
  // account without an abort is a failure, and throwing brings it into the dialog as the problem.
  const switchTo = (persona: PersonaRow) =>
    void run(persona, async (signal) => {
      const account = await personas.switchTo(persona.pubkey, signal);
      if (account || signal.aborted) return account;
      throw new Error(`Could not reconnect ${persona.label}. Open your signer or add this persona again.`);
    });

  // The attempt is noted before the first wait, so a second click finds it and does nothing. A
  // null result leaves the dialog open without a problem, an error leaves it open with one, and
  // anything else closes it.
  async function run(persona: PersonaRow | null, work: (signal: AbortSignal) => Promise<object | null>): Promise<void> {
    if (connecting || account.busy) return;
    const end = new AbortController();
    connecting = { persona, end };
    problem = null;
    draw();
    try {
      const isDone = await work(end.signal);
      if (!isDone) return;
      dialog.close();
    } catch (error) {
      problem = messageOf(error);
    } finally {
      connecting = null;
      draw();
    }
  }

  // When reading fails, the earlier selection stays and the problem appears beside it.
  async function readSelection(): Promise<void> {
    try {
      selection = await needs.saved.selection();
    } catch (error) {
      console.warn('The saved personas could not be read:', error);
      problem = UNAVAILABLE;
    }
    draw();
  }

  // Runs however the dialog was closed, by Escape too. The browser sends this event later than the
  // call to close, so after a success the attempt is already cleared and nothing is aborted.
  dialog.addEventListener('close', () => {
    connecting?.end.abort();
    render(null, dialog);
    const { activeElement, body } = dialog.ownerDocument;
    // Focus that has landed nowhere, or on something hidden, goes to the opener. Focus on a
    // visible element is left alone.
    if (!activeElement || activeElement === body || !activeElement.checkVisibility()) needs.opener()?.focus();
  });
  account.onChange(draw);

  // The order matters: drawing does nothing before the dialog is open, and the close button can
  // take the focus only once it is drawn. The saved personas follow later, so a slow reading does
  // not hold up the opening.
  return () => {
    if (dialog.open) return;
    problem = null;
    dialog.showModal();
    draw();
    dialog.querySelector<HTMLElement>('#personasClose')?.focus();
    void readSelection();
  };
}
