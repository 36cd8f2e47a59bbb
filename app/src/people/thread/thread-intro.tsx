import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { shortNpub } from '../../account/short-npub.ts';
import type { PersonPicture } from '../../pictures/people-pictures.ts';
import { MetLine } from '../met-line.tsx';
import type { MetInRoom } from '../pane/host.ts';

/** Whom a thread is with, and what can be done with them. */
export type ThreadSubject = {
  readonly pubkey: string;
  /** For a request, the short npub. */
  readonly name: string;
  readonly picture: PersonPicture | StillImage | null;
  /** Like ann@example.com. */
  readonly address: string | null;
  /** A stranger has written, and the person has not answered. */
  readonly isRequest: boolean;
  /** What a stranger is called in a room where the person has met them. */
  readonly met?: MetInRoom | null;
  /** Opens the private chat, where there is one. */
  openChat?(): void;
  /** Shows how they can be invited, beside the anchor. */
  invite?(anchor: HTMLElement): void;
  showInfo?(anchor: HTMLElement): void;
  block?(): void;
};

/** Stands above the first message. */
export function ThreadIntro({ subject }: { readonly subject: ThreadSubject }) {
  const { pubkey, name, picture, address, isRequest, met, openChat, invite, showInfo } = subject;
  const keyLine = address ?? shortNpub(pubkey);
  return (
    <>
      <span class="thread-avatar">
        <PersonAvatar pubkey={pubkey} name={isRequest ? 'Somebody' : name} picture={isRequest ? null : picture} />
      </span>
      <h2 dir="auto">{name}</h2>
      {isRequest ? (
        <>
          <p>
            <strong>Message request</strong>
          </p>
          <MetLine met={met} />
          <p>You don’t follow this person. Their name and picture stay hidden unless you reply.</p>
        </>
      ) : (
        keyLine !== name && <p>{keyLine}</p>
      )}
      <p>
        Encrypted Nostr messages. Relays can see who a message is for and when it arrives, not what it says. Older
        messages may not show on this device.
      </p>
      {(openChat || invite || showInfo) && (
        <div class="thread-buttons">
          {openChat && (
            <button type="button" onClick={openChat}>
              Open private chat
            </button>
          )}
          {!openChat && invite && (
            <button type="button" aria-haspopup="menu" onClick={({ currentTarget }) => invite(currentTarget)}>
              Invite to Quendle
            </button>
          )}
          {showInfo && (
            <button type="button" onClick={({ currentTarget }) => showInfo(currentTarget)}>
              Contact info
            </button>
          )}
        </div>
      )}
      {invite && (
        <p>
          Calls ring only if <bdi>{name}</bdi> uses Quendle.
        </p>
      )}
    </>
  );
}

/** Above the message box, where one decides: answer, or never hear from them again. */
export const RequestBar = ({ subject: { pubkey, block } }: { readonly subject: ThreadSubject }) => (
  <div class="request-bar">
    <p>{shortNpub(pubkey)} isn’t in your contacts or follows. Replying lets them know this account reads messages.</p>
    {block && (
      <button class="danger" type="button" onClick={block}>
        Block
      </button>
    )}
  </div>
);
