import { useRef, useState } from 'preact/hooks';
import type { Owner } from '../../../../lib/flow/attempt.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { copyField } from '../../../../lib/ui/copy-field.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { whoLetsIn } from './who-lets-in.ts';

export type InviteModel = {
  readonly link: string;
  /** Null for an old link that carries the room's secret itself. */
  readonly invitation: RoomInvitation | null;
};

/** Shows the link by which others come into the room. */
export function openInvite(document: Document, room: Owner, model: InviteModel): void {
  openSheet(document, {
    id: 'inviteDialog',
    label: 'inviteTitle',
    focus: '#copyShare',
    life: room,
    view: ({ close }) => <Invite {...model} close={close} />,
  });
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
    <SheetPage id="inviteTitle" title="Invite people" close={close} closeId="inviteClose">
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
    </SheetPage>
  );
}
