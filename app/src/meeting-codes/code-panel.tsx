import { useRef, useState } from 'preact/hooks';
import { outerLink } from '../../../lib/links/own-links.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { deriveInvitationId } from '../../../lib/room/invitations/invitation-keys.ts';
import { copyLink, linkToShare, linkWithWords } from '../../../lib/ui/copy-link.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { SwitchSetting } from '../../../lib/ui/switch-setting.tsx';
import { formatMeetingCode } from '../../../lib/words/meeting-code.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { formatRoomTime } from '../room/endings/end-texts.ts';
import { MeetingCodeNetworkError } from './code-service.ts';
import { codeServiceOf } from './http-service.ts';
import { createMeetingCodes, type KeptCode, type MeetingCodes } from './kept-codes.ts';
import { meetingCodeLink, meetingCodeShareText } from './short-link.ts';

type CodePanelProps = {
  readonly room: OpenRoom;
  /** That the code stands for. */
  readonly link: string;
  /** Whether the person lets each guest in: then a password protects little. */
  readonly asks: boolean;
};

/** A short code for the room: to be read out, or typed. */
export function CodePanel({ room, link, asks }: CodePanelProps) {
  const { page, access } = room;
  const [codes] = useState(() => createMeetingCodes({ ...page, service: codeServiceOf(page) }));
  const [status, setStatus] = useState('');
  if (!access?.invitation) return null;
  const invitationId = deriveInvitationId(access.invitation);
  const kept = codes.of(invitationId);
  return (
    <section class="part meeting-code" aria-label="Meeting code">
      {kept ? (
        <ShownCode room={room} kept={kept} say={setStatus} />
      ) : (
        <GetCode room={room} codes={codes} wanted={{ link, invitationId }} asks={asks} say={setStatus} />
      )}
      <p id="meetingCodeStatus" class="hint" role="status">
        {status}
      </p>
    </section>
  );
}

type GetCodeProps = Pick<CodePanelProps, 'room' | 'asks'> & {
  readonly codes: MeetingCodes;
  readonly wanted: { readonly link: string; readonly invitationId: string };
  say(text: string): void;
};

const NOT_REACHED = 'The meeting code service could not be reached. Check your connection and try again.';

function GetCode({ room, codes, wanted, asks, say }: GetCodeProps) {
  const [chosen, choose] = useState<boolean | null>(null);
  const [isBusy, setBusy] = useState(false);
  const hasPassword = chosen ?? !asks;

  async function get(): Promise<void> {
    const { session, access } = room;
    const isCurrent = () => {
      const invitation = room.access?.invitation;
      return room.current() && !!invitation && deriveInvitationId(invitation) === wanted.invitationId;
    };
    setBusy(true);
    say(hasPassword ? 'Locking the invite link with four password words…' : '');
    try {
      await codes.get({ ...wanted, roomId: session.roomId, endsAt: access?.endsAt ?? null, hasPassword }, isCurrent);
      say('');
    } catch (error) {
      say(error instanceof MeetingCodeNetworkError ? NOT_REACHED : messageOf(error));
      void codes.endOld().catch((problem) => console.warn('A meeting code could not be ended:', problem));
    }
    setBusy(false);
  }

  return (
    <>
      <SwitchSetting
        id="meetingCodePassword"
        label="Add a password"
        hint={
          hasPassword
            ? 'The code service keeps only a copy locked with four password words, which it never sees. The link carries them.'
            : 'Anyone with the code gets the invite link, and the code service can read it.'
        }
        isOn={hasPassword}
        disabled={isBusy}
        choose={choose}
      />
      <button id="getMeetingCode" type="button" disabled={isBusy} onClick={() => void get()}>
        Get a meeting code
      </button>
    </>
  );
}

type ShownCodeProps = Pick<GetCodeProps, 'room' | 'say'> & { readonly kept: KeptCode };

function ShownCode({ room, kept, say }: ShownCodeProps) {
  const { linkBase, webOrigin, window } = room.page;
  const { code, words, expires } = kept;
  const field = useRef<HTMLInputElement>(null);
  const [areApart, setApart] = useState(false);
  const link = outerLink(meetingCodeLink(linkBase, code, areApart ? null : words), webOrigin);

  async function copy(): Promise<void> {
    const { text, said } = meetingCodeShareText({ code, link, words, areApart });
    try {
      await window.navigator.clipboard.writeText(linkWithWords(text));
      say(said);
    } catch {
      const isCopied = field.current && (await copyLink(field.current));
      say(isCopied ? 'Link copied.' : NOT_COPIED);
    }
  }

  async function share(): Promise<void> {
    const isWhole = words !== null && !areApart;
    const text = isWhole ? 'Join my Quendle meeting' : `Join with meeting code ${formatMeetingCode(code)}`;
    try {
      await window.navigator.share({ title: 'Quendle', ...linkToShare(link, text) });
    } catch (error) {
      if ((error as Error).name !== 'AbortError') say(messageOf(error));
    }
  }

  return (
    <>
      <p class="hint">Meeting code</p>
      <p id="meetingCode" class="code">
        {formatMeetingCode(code)}
      </p>
      <div class="with-button">
        <input id="meetingCodeLink" ref={field} readOnly aria-label="Short link" value={link} />
        <button id="copyMeetingCode" class="with-icon" type="button" onClick={() => void copy()}>
          <Icon name="copy" />
          Copy
        </button>
        {'share' in window.navigator && (
          <button id="shareMeetingCode" class="with-icon" type="button" onClick={() => void share()}>
            <Icon name="share" />
            Share
          </button>
        )}
      </div>
      {words && !areApart && (
        <details id="meetingCodeAloud" class="folded">
          <summary>
            Reading the code out loud? Show the password words
            <Icon name="chevron" />
          </summary>
          <p>{words}</p>
          <p class="hint">
            Guests who type the code also need these four words. The link above already has them inside.
          </p>
        </details>
      )}
      {words && (
        <SwitchSetting
          id="meetingCodeSeparate"
          label="Send the password separately"
          hint={
            areApart
              ? 'The link leaves the words out. Send them in a different message.'
              : 'The link carries the words after its #, which no server receives, so one tap joins.'
          }
          isOn={areApart}
          choose={(apart) => {
            setApart(apart);
            say('');
          }}
        >
          {areApart && (
            <>
              <p id="meetingCodeWords">{words}</p>
              <p class="hint">
                Send these four words separately from the link, for example by phone or in another app.
              </p>
            </>
          )}
        </SwitchSetting>
      )}
      <p class="hint">
        This code works until {formatRoomTime(expires)}. Ending the room or making a new link stops it sooner.
      </p>
    </>
  );
}

const NOT_COPIED = 'Automatic copy was unavailable. Select the link and copy it with your keyboard or touch menu.';
