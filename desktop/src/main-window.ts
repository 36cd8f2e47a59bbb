import { systemClock } from '../../lib/flow/clock.ts';
import { aboutBox } from './about-box.ts';
import type { CallState } from './call-state.ts';
import type { CloseGuard } from './close-guard.ts';
import { buildContextMenuTemplate } from './context-menu.ts';
import { createLocalNetworkQuestion } from './local-network-question.ts';
import { allowedPermissions, HOME, isAppUrl, isExternalUrl, windowOpenAction } from './origin-policy.ts';
import type { PageFiles } from './page-files.ts';
import type { ToolWindows } from './share-tools/tool-windows.ts';
import type { ChildOptions, MainRules, MainWindow, Question, Shell } from './shell/shell.ts';
import { DEFAULTS, restoreBounds, type WindowMemory } from './window-state.ts';

/** The one main window of the program. */
export interface MainWindowKeeper {
  current(): MainWindow | undefined;
  /** Resolves once the page has loaded. */
  open(): Promise<void>;
  ask(question: Question): Promise<number>;
  /** Offers an address to the person's browser. */
  external(url: string): Promise<void>;
  about(): Promise<void>;
}

export type MainWindowNeeds = {
  readonly shell: Shell;
  readonly version: string;
  readonly preload: { readonly script: string; readonly switches: readonly string[] };
  readonly memory: WindowMemory;
  readonly files: PageFiles;
  readonly call: CallState;
  readonly guard: CloseGuard;
  channels: MainRules['call'];
  /** The windows of the share tools, which are no plain windows of the page. */
  readonly toolWindows: ToolWindows;
  capture: MainRules['capture'];
  readonly updates: MainRules['updates'];
  /** Opens a link to a room or a contact that the person has pressed in the page. */
  openHere(link: string): boolean;
  /** The window stands, and waits for its page. */
  opened(window: MainWindow): Promise<void>;
  closed(): void;
  /** The page's process crashed or was killed. */
  gone(): void;
};

export function createMainWindow(needs: MainWindowNeeds): MainWindowKeeper {
  const { shell, memory, guard, call } = needs;
  let main: MainWindow | undefined;

  const ask = async (question: Question) => (await main?.ask(question)) ?? 0;

  async function external(url: string): Promise<void> {
    if (!isExternalUrl(url)) return;
    const question = { message: 'Open this link in your browser?', detail: url, buttons: ['Cancel', 'Open link'] };
    if ((await ask(question)) === 1) await shell.openOutside(url);
  }

  function follow(url: string): void {
    if (!needs.openHere(url)) void external(url);
  }

  const rules: MainRules = {
    answer: needs.files.answerPageRequest,
    shows: isAppUrl,
    hasBegun: HAS_BEGUN,
    updates: needs.updates,
    call: needs.channels,
    permissions: allowedPermissions,
    localNetwork: createLocalNetworkQuestion({ clock: systemClock, ask }),
    capture: needs.capture,
    child: (url) => needs.toolWindows.options(url) ?? (windowOpenAction(url) === 'own-window' ? OWN_WINDOW : null),
    opened: needs.toolWindows.opened,
    outside: follow,
    contextMenu: (click) =>
      buildContextMenuTemplate(click, {
        replaceMisspelling: click.replaceMisspelling,
        copyLink: click.copyText,
        openLink: follow,
      }),
    async close() {
      if (!(await guard.close())) return false;
      if (main) await memory.save(main.state());
      return true;
    },
    unload: guard.unload,
  };

  async function open(): Promise<void> {
    const saved = await memory.read();
    const bounds = restoreBounds(saved, saved ? await shell.displays() : []);
    const opened = await shell.openMain(
      {
        title: 'Quendle',
        bounds,
        minimum: DEFAULTS.minimum,
        maximized: saved?.maximized ?? false,
        preload: {
          script: needs.preload.script,
          mainSwitches: needs.preload.switches,
          childSwitches: needs.preload.switches,
        },
      },
      rules,
    );
    main = opened;
    opened.on('closed', () => {
      main = undefined;
      call.set(false);
      needs.closed();
    });
    opened.on('gone', () => {
      call.set(false);
      needs.gone();
    });
    // The page that was in the call is no more; the new one has not said anything yet.
    opened.on('document', () => call.set(false));
    await needs.opened(opened);
    await opened.load(HOME);
  }

  return {
    current: () => main,
    open,
    ask,
    external,
    about: async () => void (await ask(aboutBox(needs.version))),
  };
}

/** The document comes with markup that takes no press until the page's own code has begun. */
const HAS_BEGUN = `!document.querySelector('#shell[inert]')`;

/** A window that the page writes itself, such as a share that was popped out. */
const OWN_WINDOW: ChildOptions = { title: 'Quendle', frame: true };
