import { render } from 'preact';
import { useRef, useState } from 'preact/hooks';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { copyField } from '../../../../lib/ui/copy-field.ts';
import { whoLetsIn } from './who-lets-in.ts';

export type InviteModel = {
  readonly link: string;
  /** Null for an old link that carries the room's secret itself. */
  readonly invitation: RoomInvitation | null;
};

/** Takes the dialog `inviteDialog` of the page's own markup. Gives what opens it. */
export function createInviteDialog(dialog: HTMLDialogElement): (model: InviteModel) => void {
  // The link lets anybody in, so it does not stay on the page.
  dialog.addEventListener('close', () => render(null, dialog));
  return (model) => {
    if (dialog.open) return;
    render(<Invite {...model} close={() => dialog.close()} />, dialog);
    dialog.showModal();
    dialog.querySelector<HTMLElement>('#copyShare')?.focus({ preventScroll: true });
  };
}

const COPIED = 'Link copied. Share it with the people you want to invite.';
const NOT_COPIED = 'Automatic copy was unavailable. Select the link and copy it with your keyboard or touch menu.';

function Invite({ link, invitation, close }: InviteModel & { readonly close: () => void }) {
  const field = useRef<HTMLInputElement>(null);
  const [status, say] = useState('');
  const copy = async () => {
    if (field.current) say((await copyField(field.current)) ? COPIED : NOT_COPIED);
  };

  return (
    <div id="inviteContent" class="sheet-body">
      <h2 id="inviteTitle">Invite people</h2>
      <p id="invitationAvailability">{whoLetsIn(invitation)}</p>
      <div class="field">
        <label for="shareUrl">Link to this room</label>
        <div class="with-button">
          <input id="shareUrl" ref={field} value={link} readOnly onFocus={(event) => event.currentTarget.select()} />
          <button id="copyShare" class="primary" type="button" onClick={copy}>
            Copy
          </button>
        </div>
        <p id="inviteStatus" class="hint" role="status">
          {status}
        </p>
      </div>
      <div class="sheet-buttons">
        <button id="inviteClose" type="button" onClick={close}>
          Close
        </button>
      </div>
    </div>
  );
}
