import type { ComponentChildren, VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { wipe } from '../../../../lib/crypto/bytes.ts';
import { outerLink, type WebOrigin } from '../../../../lib/links/own-links.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { copyLink, linkToShare } from '../../../../lib/ui/copy-link.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { LinkCode } from '../../../../lib/ui/link-code.tsx';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { SwitchSetting } from '../../../../lib/ui/switch-setting.tsx';
import { CodePanel } from '../../meeting-codes/code-panel.tsx';
import type { OpenRoom } from '../../open/open-room.ts';
import { setAsks } from '../letting-in/knock-setting.ts';
import type { LinkChange, LinkChanges } from '../link/link-changes.ts';
import { type InviteModel, inviteModel } from './invite-model.ts';
import { meetingKey, WeeklyEditor } from './weekly/editor.tsx';

/** Shows the link by which others come into the room, and what the person can do about it. */
export function openInviteDialog(room: OpenRoom, changes: Pick<LinkChanges, 'make'>): void {
  const { access } = room;
  if (!access) return;
  if (room.transport.ownRelay) {
    room.say({ kind: 'problem', text: NO_INVITATIONS });
    return;
  }
  openSheet(room.page.window.document, {
    id: 'inviteDialog',
    label: 'inviteTitle',
    focus: '#copyShare',
    life: room,
    view: (sheet) => inviteIn(sheet, room, () => inviteModel(room, room.access ?? access), changes),
  });
}

const NO_INVITATIONS = 'New invitations are unavailable on this Yarnel text route.';
const COPIED = 'Link copied. Share it with the people you want to invite.';
const NOT_COPIED = 'Automatic copy was unavailable. Select the link and copy it with your keyboard or touch menu.';

function inviteIn(sheet: Sheet, room: OpenRoom, model: () => InviteModel, { make }: Pick<LinkChanges, 'make'>) {
  const { person, session, page } = room;
  const { navigator } = page.window;
  let status = '';
  let changing: LinkChange | null = null;
  const say = (text: string) => {
    status = text;
    sheet.redraw();
  };

  async function change(wanted: LinkChange): Promise<void> {
    changing = wanted;
    say('');
    let text: string;
    try {
      text = await sheet.stayOpenFor(make(wanted));
    } catch (error) {
      console.warn('A room’s link could not be changed:', error);
      text = messageOf(error);
      if (!sheet.current()) room.say({ kind: 'problem', text });
    }
    changing = null;
    say(text);
    // the button may have gone with what it did
    sheet.dialog.querySelector<HTMLElement>('#copyShare')?.focus();
  }

  async function share(url: string): Promise<void> {
    const text = 'Join this private Quendle room. Anyone forwarded this link can enter while it is current.';
    try {
      await navigator.share({ title: 'Quendle', ...linkToShare(url, text) });
      say('Link shared.');
    } catch (error) {
      if ((error as Error).name !== 'AbortError') say(messageOf(error));
    }
  }

  sheet.onClose(room.on('link', sheet.redraw));
  const scheduled = () => {
    const { link } = model();
    const key = meetingKey(room);
    wipe(key);
    return key && link && <WeeklyEditor key={link} room={room} link={link} />;
  };
  const code = () => {
    const { link, mayHaveCode, asks } = model();
    return link !== null && mayHaveCode && <CodePanel room={room} link={link} asks={asks === true} />;
  };
  return () => (
    <Invite
      {...model()}
      webOrigin={page.webOrigin}
      weekly={scheduled()}
      code={code()}
      status={status}
      changing={changing}
      copy={async (field) => say((await copyLink(field)) ? COPIED : NOT_COPIED)}
      share={'share' in navigator ? share : null}
      ask={(asks) => {
        setAsks(person.records, session.roomId, asks);
        sheet.redraw();
      }}
      change={change}
      close={sheet.close}
    />
  );
}

type InviteProps = InviteModel & {
  readonly webOrigin: WebOrigin;
  /** Makes links to meetings. Null for members who can hold no meetings. */
  readonly weekly: ComponentChildren;
  readonly code: ComponentChildren;
  readonly status: string;
  /** What is under way. */
  readonly changing: LinkChange | null;
  copy(field: HTMLInputElement): void;
  /** Null where the system has no way to pass a link on. */
  readonly share: ((link: string) => void) | null;
  ask(asks: boolean): void;
  change(change: LinkChange): void;
  close(): void;
};

const CHANGES: Readonly<Record<LinkChange, { readonly id: string; readonly label: string; readonly busy: string }>> = {
  own: { id: 'ownLink', label: 'Make a link from this device', busy: 'Making a link…' },
  keepOpen: { id: 'makePersistent', label: 'Keep this room open', busy: 'Keeping it open…' },
  replace: { id: 'rotateShare', label: 'Replace the link', busy: 'Replacing the link…' },
};

function Invite(props: InviteProps) {
  const { link, isOnThisComputer, asks, status, changing, copy, share, ask, change, close } = props;
  const said = (
    <p id="inviteStatus" class="hint" role="status">
      {status}
    </p>
  );
  return (
    <SheetPage id="inviteTitle" title="Invite people" close={close} closeId="inviteClose">
      {link === null ? (
        status && said
      ) : (
        <LinkField
          link={outerLink(link, props.webOrigin)}
          isOnThisComputer={isOnThisComputer}
          copy={copy}
          share={share}
          said={said}
        />
      )}
      {props.code}
      {props.weekly}
      {asks !== null && (
        <div class="rows">
          <SwitchSetting
            id="toggleKnock"
            label="Ask me before letting people in"
            hint={
              asks
                ? 'Somebody who opens the link waits until you let them in.'
                : 'Anyone who opens the link comes straight in while you are here.'
            }
            isOn={asks}
            choose={ask}
          />
        </div>
      )}
      <div class="link-changes">
        <p id="invitationAvailability" class="hint">
          {props.whoLetsIn}
        </p>
        {props.ends && (
          <p id="inviteEnds" class="hint">
            {props.ends}
          </p>
        )}
        {props.changes.map((each) => (
          <button
            key={each}
            id={CHANGES[each].id}
            class="link-button"
            type="button"
            disabled={changing !== null}
            onClick={() => change(each)}
          >
            {changing === each ? CHANGES[each].busy : CHANGES[each].label}
          </button>
        ))}
      </div>
    </SheetPage>
  );
}

type LinkFieldProps = Pick<InviteProps, 'isOnThisComputer' | 'copy' | 'share'> & {
  readonly link: string;
  readonly said: VNode;
};

function LinkField({ link, isOnThisComputer, copy, share, said }: LinkFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  return (
    <div class="link-and-code">
      <LinkCode link={link} isOnThisComputer={isOnThisComputer} />
      <div class="field">
        <label for="shareUrl">Link to this room</label>
        <input id="shareUrl" ref={field} value={link} readOnly onFocus={(event) => event.currentTarget.select()} />
        <div class="button-pair">
          <button
            id="copyShare"
            class="primary with-icon"
            type="button"
            onClick={() => field.current && copy(field.current)}
          >
            <Icon name="copy" />
            Copy
          </button>
          {share && (
            <button id="shareRoom" class="with-icon" type="button" onClick={() => share(link)}>
              <Icon name="share" />
              Share
            </button>
          )}
        </div>
        {said}
      </div>
    </div>
  );
}
