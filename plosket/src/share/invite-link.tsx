import { copyLink, linkToShare } from '../../../lib/ui/copy-link.ts';
import { Icon } from '../../../lib/ui/icons.tsx';

const MODES = {
  link: 'Anyone with this link joins. Anyone who gets it, including by forwarding, can read this board.',
  approve:
    'Anyone with this link can ask to join. They can read and edit this board only after the keeper approves their request.',
} as const;

const COPIED = 'Link copied';
const NOT_COPIED = 'Couldn’t copy. The link is selected; copy it yourself.';

export type InviteLinkProps = {
  readonly link: string;
  readonly boardName: string;
  readonly mode: keyof typeof MODES;
  /** The result of the last copying. The caller keeps it, and draws anew. */
  readonly said: string;
  say(text: string): void;
};

/** The link to a board, and what people with the link can do. */
export function InviteLink({ link, boardName, mode, said, say }: InviteLinkProps) {
  async function copy(button: HTMLElement): Promise<void> {
    const field = button.closest('.field')?.querySelector('input');
    if (field) say((await copyLink(field)) ? COPIED : NOT_COPIED);
  }
  return (
    <>
      <p id="invite-mode">{MODES[mode]}</p>
      <div class="field">
        <label for="invite-link">{mode === 'approve' ? 'Request link' : 'Invite link'}</label>
        <input id="invite-link" readOnly autocomplete="off" aria-describedby="invite-mode" value={link} />
        <div class="button-pair">
          <button class="primary with-icon copy-link" type="button" onClick={(event) => void copy(event.currentTarget)}>
            <Icon name="copy" />
            Copy link
          </button>
          {'share' in navigator && (
            <button type="button" onClick={() => void share(link, boardName)}>
              Share…
            </button>
          )}
        </div>
        <p class="hint" role="status">
          {said}
        </p>
      </div>
    </>
  );
}

async function share(url: string, title: string): Promise<void> {
  // a person who closes the system's sheet has changed their mind
  await navigator.share({ title, ...linkToShare(url) }).catch(() => {});
}
