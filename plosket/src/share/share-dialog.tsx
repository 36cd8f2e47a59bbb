import { isRelayTooSmall, shareError, shareFailureText } from '../../../lib/board/create/share-failure.ts';
import { inspectInviteLink } from '../../../lib/board/keeper/invite-link.ts';
import { fileServerOrigin } from '../../../lib/board/places/file-server-origin.ts';
import { canonicalEndpoint } from '../../../lib/board/record/endpoints.ts';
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
  notSaved: 'That file server couldn’t be saved on this device. Try again.',
  sharing: 'Sharing the board. Your signer may ask you to approve.',
  relayIsSilent:
    'Sharing the board. One relay doesn’t answer. If it stays away for two minutes, sharing goes on without it.',
  sending: 'Sending the board to relays.',
  reach: 'Changes reach people in the board while it is open on their device, usually within half a minute.',
} as const;

/** The places that the person can change from this dialog. */
const PLACES = {
  'file server': {
    why: 'Before you share, choose a file server to keep a scrambled list of your boards. The server sees scrambled data, its size and your connection.',
    hint: 'Starts with https://',
    problem: 'That isn’t a file server address. It starts with https://.',
  },
  relay: {
    why: 'Choose a relay that carries this board. It sees scrambled changes, their size and when they happen.',
    hint: 'Starts with wss://',
    problem: 'That isn’t a relay address. It starts with wss://.',
  },
} as const;

type Place = keyof typeof PLACES;

type Step =
  | { readonly is: 'working'; readonly text: string }
  | { readonly is: 'choosing'; readonly what: Place; readonly problem?: string }
  | { readonly is: 'shared'; readonly link: string }
  | { readonly is: 'published'; readonly to: string }
  | { readonly is: 'failed'; readonly text: string; readonly change: Place | null; readonly server: string };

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
  let chosenRelay: string | undefined;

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
          <form class="field" noValidate onSubmit={(event) => void choose(now.what, event)}>
            <p>{PLACES[now.what].why}</p>
            <label for="place">Add a {now.what}</label>
            <input
              id="place"
              name="place"
              type="url"
              autocomplete="off"
              spellcheck={false}
              defaultValue={now.what === 'file server' ? fileServers[0] : undefined}
              aria-describedby="place-hint place-error"
              aria-invalid={now.problem !== undefined}
            />
            <p id="place-hint" class="hint">
              {PLACES[now.what].hint}
            </p>
            <p id="place-error" class="error" role="alert">
              {now.problem}
            </p>
            <button class="primary" type="submit">
              Add {now.what}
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
        const next = now.change === 'file server' ? nextServer(now.server, fileServers) : null;
        return (
          <>
            <p role="alert">{now.text}</p>
            {now.change === 'file server' && <p class="hint">File server: {now.server || 'none'}</p>}
            <div class="button-pair">
              <button class="primary" type="button" onClick={() => void share()}>
                Try again
              </button>
              {now.change && (
                <button type="button" onClick={() => now.change && ask(now.change)}>
                  Change {now.change}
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

  const ask = (what: Place, problem?: string) => go({ is: 'choosing', what, ...(problem && { problem }) }, '#place');

  async function choose(what: Place, event: SubmitEvent): Promise<void> {
    event.preventDefault();
    const text = new FormData(event.currentTarget as HTMLFormElement).get('place');
    const address = what === 'relay' ? canonicalEndpoint(String(text).trim(), 'relay') : fileServerOrigin(text);
    if (!address) return ask(what, PLACES[what].problem);
    if (what === 'file server') return saveAt(address);
    chosenRelay = address;
    await share();
  }

  async function saveAt(server: string): Promise<void> {
    try {
      await saveFileServers(database, person.pubkey, [server]);
    } catch (error) {
      console.warn('boards: a file server is not kept:', error);
      return ask('file server', TEXTS.notSaved);
    }
    await share();
  }

  async function share(): Promise<void> {
    const phase = board.view?.creationPhase;
    go({ is: 'working', text: TEXTS.sharing });
    // a large board takes minutes from then on, and the signer has no part in it
    const stopFollowing = here.session?.subscribe(({ creationPhase }) => {
      if (creationPhase === 'relay-pending' || creationPhase === 'seed-pending') sayMeanwhile(TEXTS.sending);
    });
    try {
      if (board.view?.localOnly && here.session) {
        const hearOfSilence = () => sayMeanwhile(TEXTS.relayIsSilent);
        await shareBoard(here.session, boards, { chosenRelay, hearOfSilence });
      }
      const invite = await inspectInviteLink(database, boardId, person.pubkey);
      if (!invite || invite.problem) throw shareError('invite');
      if (destination) await publish(destination, invite.link);
      else go({ is: 'shared', link: invite.link }, '.copy-link');
    } catch (error) {
      if (!sheet.current()) return;
      console.warn('boards: one could not be shared:', error);
      const [server = ''] = await readFileServers(database, person.pubkey).catch(() => []);
      const text = shareFailureText(error, { phase, isOnline: navigator.onLine });
      const change = phase !== 'stash-pending' ? null : isRelayTooSmall(error) ? 'relay' : 'file server';
      go({ is: 'failed', text, change, server }, '.primary');
    } finally {
      stopFollowing?.();
    }
  }

  function sayMeanwhile(text: string): void {
    if (step.is !== 'working' || step.text === text) return;
    step = { is: 'working', text };
    sheet.redraw();
  }

  async function publish({ name, publish }: ShareDestination, link: string): Promise<void> {
    if (!sheet.current()) return;
    go({ is: 'working', text: `Adding the board to ${name}…` });
    await publish(link);
    go({ is: 'published', to: name });
  }

  async function begin(): Promise<void> {
    const hasServer = (await readFileServers(database, person.pubkey)).length > 0;
    if (board.view?.creationPhase === 'stash-pending' && !hasServer) ask('file server');
    else await share();
  }
  void begin().catch((error) => sheet.current() && console.warn('boards: the share dialog:', error));
}
