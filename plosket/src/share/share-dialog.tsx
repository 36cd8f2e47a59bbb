import { shareError, shareFailureText } from '../../../lib/board/create/share-failure.ts';
import { inspectInviteLink } from '../../../lib/board/keeper/invite-link.ts';
import { fileServerOrigin } from '../../../lib/board/places/file-server-origin.ts';
import { readFileServers, saveFileServers } from '../../../lib/board/store/boards-here.ts';
import { nextServer } from '../../../lib/files/blossom-address.ts';
import { outerLink } from '../../../lib/links/own-links.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';

import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { sendToLabel } from '../board/files/row-words.ts';
import type { BoardOnScreen } from '../boards/board-on-screen.ts';
import { shareBoard } from '../boards/share-board.ts';
import { InviteLink } from './invite-link.tsx';

const TEXTS = {
  checking: 'Checking this board…',
  choose:
    'Before you share, choose a file server to keep a scrambled list of your boards. The server sees scrambled data, its size and your connection.',
  hint: 'Starts with https://',
  badAddress: 'That isn’t a file server address. It starts with https://.',
  notSaved: 'That file server couldn’t be saved on this device. Try again.',
  sharing: 'Sharing the board. Your signer may ask you to approve.',
  reach: 'Changes reach people in the board while it is open on their device, usually within half a minute.',
} as const;

type Step =
  | { readonly is: 'working'; readonly text: string }
  | { readonly is: 'choosing'; readonly problem?: string }
  | { readonly is: 'shared'; readonly link: string }
  | { readonly is: 'published'; readonly to: string }
  | { readonly is: 'failed'; readonly text: string; readonly server: string | null };

/** A chat that gets the link in place of the person. */
type ShareDestination = { readonly name: string; publish(link: string): Promise<void> };

/** Puts a board that only this device has on its relays, and gives its link. Each try goes on where the last one ended. */
export function openShareDialog(board: BoardOnScreen, destination: ShareDestination | null = null): void {
  const { boards, boardId, here } = board;
  const { document, database, person, fileServers, webOrigin } = boards;
  // the chat page may ask for it while it is open
  if (document.querySelector('#board-share[open]')) return;
  const title = destination ? `Share ${board.name} with ${destination.name}` : `Invite people to ${board.name}`;
  let step: Step = { is: 'working', text: TEXTS.checking };
  let said = '';

  const sheet = openSheet(document, {
    id: 'board-share',
    label: 'share-heading',
    life: board,
    view:
      ({ close }) =>
      () => (
        <SheetPage id="share-heading" title={title} close={close}>
          {view(step)}
        </SheetPage>
      ),
  });

  function view(now: Step) {
    switch (now.is) {
      case 'working':
        return <p role="status">{now.text}</p>;
      case 'choosing':
        return (
          <form class="field" noValidate onSubmit={choose}>
            <p>{TEXTS.choose}</p>
            <label for="file-server">Add a file server</label>
            <input
              id="file-server"
              name="file-server"
              type="url"
              autocomplete="off"
              spellcheck={false}
              defaultValue={fileServers[0]}
              aria-describedby="file-server-hint file-server-error"
              aria-invalid={now.problem !== undefined}
            />
            <p id="file-server-hint" class="hint">
              {TEXTS.hint}
            </p>
            <p id="file-server-error" class="error" role="alert">
              {now.problem}
            </p>
            <button class="primary" type="submit">
              Add file server
            </button>
          </form>
        );
      case 'shared':
        return (
          <>
            <InviteLink
              link={outerLink(now.link, webOrigin)}
              boardName={board.name}
              mode="link"
              said={said}
              say={(text) => {
                said = text;
                sheet.redraw();
              }}
            />
            <p class="hint">{TEXTS.reach}</p>
          </>
        );
      case 'published':
        return (
          <p role="status">{`Shared with ${now.to}. People in the chat can open this board and edit together.`}</p>
        );
      case 'failed': {
        const next = nextServer(now.server ?? '', fileServers);
        return (
          <>
            <p role="alert">{now.text}</p>
            {now.server !== null && <p class="hint">File server: {now.server || 'none'}</p>}
            <div class="button-pair">
              <button class="primary" type="button" onClick={() => void share()}>
                Try again
              </button>
              {now.server !== null && (
                <button type="button" onClick={() => go({ is: 'choosing' }, '#file-server')}>
                  Change file server
                </button>
              )}
              {next !== null && (
                <button type="button" onClick={() => void saveAt(`${next}/`)}>
                  {sendToLabel(next)}
                </button>
              )}
            </div>
          </>
        );
      }
    }
  }

  /** Shows a step. The focus goes along, so that a person with a screen reader knows what is next. */
  function go(next: Step, focus = 'h2'): void {
    if (!sheet.current()) return;
    step = next;
    sheet.redraw();
    sheet.dialog.querySelector<HTMLElement>(focus)?.focus({ preventScroll: true });
  }

  async function choose(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    const text = new FormData(event.currentTarget as HTMLFormElement).get('file-server');
    const server = fileServerOrigin(text);
    if (!server) return go({ is: 'choosing', problem: TEXTS.badAddress }, '#file-server');
    await saveAt(server);
  }

  async function saveAt(server: string): Promise<void> {
    try {
      await saveFileServers(database, person.pubkey, [server]);
    } catch (error) {
      console.warn('boards: a file server is not kept:', error);
      return go({ is: 'choosing', problem: TEXTS.notSaved }, '#file-server');
    }
    await share();
  }

  async function share(): Promise<void> {
    const phase = board.view?.creationPhase;
    go({ is: 'working', text: TEXTS.sharing });
    try {
      if (board.view?.localOnly && here.session) await shareBoard(here.session, boards);
      const invite = await inspectInviteLink(database, boardId, person.pubkey);
      if (!invite || invite.problem) throw shareError('invite');
      if (destination) await publish(destination, invite.link);
      else go({ is: 'shared', link: invite.link }, '.copy-link');
    } catch (error) {
      if (!sheet.current()) return;
      console.warn('boards: one could not be shared:', error);
      const [server = ''] = await readFileServers(database, person.pubkey).catch(() => []);
      const text = shareFailureText(error, { phase, isOnline: navigator.onLine });
      go({ is: 'failed', text, server: phase === 'stash-pending' ? server : null }, '.primary');
    }
  }

  async function publish({ name, publish }: ShareDestination, link: string): Promise<void> {
    if (!sheet.current()) return;
    go({ is: 'working', text: `Adding the board to ${name}…` });
    await publish(link);
    go({ is: 'published', to: name });
  }

  async function begin(): Promise<void> {
    const hasServer = (await readFileServers(database, person.pubkey)).length > 0;
    if (board.view?.creationPhase === 'stash-pending' && !hasServer) go({ is: 'choosing' }, '#file-server');
    else await share();
  }
  void begin().catch((error) => sheet.current() && console.warn('boards: the share dialog:', error));
}
