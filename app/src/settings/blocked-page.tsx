import { messageOf } from '../../../lib/message-of.ts';
import { PersonAvatar } from '../account/profile/person-avatar.tsx';
import { labelPeople } from '../conversation/log/person-label.ts';
import type { SettingsPageProps } from './pages.ts';

/** From whom the account does not want to hear on this device. */
export function BlockedPage({ known, element, showStatus }: SettingsPageProps) {
  const { current } = known;
  if (!current) return <p class="hint">Sign in with Nostr to see who you have blocked.</p>;
  const { blocks } = current;
  const label = labelPeople(blocks.list.map(({ pubkey }) => ({ participant: pubkey, name: known.nameOf(pubkey) })));

  async function unblock(pubkey: string, name: string): Promise<void> {
    try {
      await blocks.unblock(pubkey);
      showStatus({ kind: 'done', text: `${name} is no longer blocked on this device.` });
    } catch (error) {
      showStatus({ kind: 'problem', text: messageOf(error) });
    }
    element.querySelector<HTMLElement>('#settingsTitle')?.focus();
  }

  return (
    <>
      <p class="hint">They can’t invite you or ask to join your rooms on this device. They aren’t told.</p>
      {blocks.list.length === 0 ? (
        <p id="blockedNone">You have blocked nobody.</p>
      ) : (
        <ul class="rows">
          {blocks.list.map(({ pubkey }) => {
            const name = label(pubkey);
            return (
              <li key={pubkey} class="row">
                <PersonAvatar pubkey={pubkey} name={name} picture={null} />
                <span class="row-title" dir="auto">
                  {name}
                </span>
                <button
                  class="row-end"
                  type="button"
                  aria-label={`Unblock ${name}`}
                  onClick={() => void unblock(pubkey, name)}
                >
                  Unblock
                </button>
              </li>
            );
          })}
        </ul>
      )}
    </>
  );
}
