import { logFailure } from '../../log-failure.ts';
import type { ProgramFiles } from '../../program-files.ts';
import type { MainOptions, MainRules, MainWindow, MenuItem } from '../shell.ts';
import { createChildWindow } from './child-window.ts';
import type { Connection } from './connection.ts';
import { reviveCrashed } from './crashed-page.ts';
import { careForHanging } from './hanging-page.ts';
import { createLeaving } from './leaving.ts';
import { createMainWindow } from './main-window.ts';
import { drawMenu } from './menu-items.ts';
import { createOverlayWindow } from './overlay-window.ts';
import type { OwnScreen } from './own-screen.ts';
import { Page } from './page.ts';
import type { createPageScripts, PageScripts } from './page-scripts.ts';
import { createPermissions } from './permissions.ts';
import { Requests } from './requests.ts';
import { type Attached, watchTargets } from './targets.ts';
import { WindowPlace } from './window-place.ts';
import { createWindowServices } from './window-services.ts';

export type WindowsNeeds = {
  readonly connection: Connection;
  readonly origin: string;
  readonly platform: string;
  /** The region by whose habits the pages write times. Null leaves it to the engine. */
  readonly region: string | null;
  /** True where connections to this computer need no question. */
  readonly localNetwork: boolean;
  /** Whether calls must not show peers the addresses of this computer. */
  readonly hidesAddresses: boolean;
  readonly scripts: ReturnType<typeof createPageScripts>;
  readonly files: ProgramFiles;
  readonly options: MainOptions;
  readonly rules: MainRules;
  readonly screen: OwnScreen;
  /** Carries out an item of a menu for the window in which it was chosen. */
  run(item: MenuItem, page: Page): void;
};

export type Windows = {
  readonly main: MainWindow;
  readonly page: Page;
  readonly place: WindowPlace;
  /** False when the page hangs. */
  answers(): Promise<boolean>;
  /** Closes the main window the way a person does. True when it is gone. */
  close(): Promise<boolean>;
};

/** Takes over the window with which the engine starts, and every window that its page opens. */
export async function openWindows(needs: WindowsNeeds): Promise<Windows> {
  const { connection, origin, platform, region, options, rules, run } = needs;
  const [mainScripts, childScripts] = await Promise.all([
    needs.scripts('main', options.preload, platform),
    needs.scripts('child', options.preload, platform),
  ]);
  const requests = new Requests(connection);
  const permissions = createPermissions({ connection, origin, rules, localNetwork: needs.localNetwork });
  const pages = new Map<string, Page>();
  let main: Page | undefined;
  let bar = drawMenu([], platform);
  /** A key or a click may still mean an item of the menu that was just replaced. */
  let lastBar = bar;

  function addPage(attached: Attached, scripts: PageScripts): Page {
    const page = new Page(connection, attached, scripts);
    pages.set(page.id, page);
    page.on('closed', () => pages.delete(page.id));
    page.greet(() => ({ is: 'menu', items: bar.drawn }));
    permissions.watch(page);
    return page;
  }

  const menuItem = (id: number) => bar.choose(id) ?? lastBar.choose(id);
  const services = (page: Page, choosing?: (on: boolean) => Promise<void>) =>
    createWindowServices({
      page,
      mainWindow: page === main,
      platform,
      rules,
      run,
      menuItem,
      ...(choosing && { choosing }),
    });

  function openMain(attached: Attached): Windows {
    const page = addPage(attached, mainScripts);
    main = page;
    page.on('document', () => void page.touch());
    if (region) {
      // by itself, the engine knows only the languages that are installed with it. The pages of other windows share this setting
      const set = page.session.send('Emulation.setLocaleOverride', { locale: region });
      set.catch((error: unknown) => page.closed || logFailure('Region', error));
    }
    const place = new WindowPlace(connection, page, options);
    const leaving = createLeaving({ page, rules, look: () => place.look() });
    const { window, receivers } = createMainWindow({
      page,
      place,
      requests,
      leaving,
      hidesAddresses: needs.hidesAddresses,
      menu(items) {
        lastBar = bar;
        bar = drawMenu(items, platform);
        for (const each of pages.values()) each.sendAll({ is: 'menu', items: bar.drawn });
      },
    });
    page.receive({ ...services(page), ...receivers });
    reviveCrashed(page);
    const { answers } = careForHanging({ connection, page, place, origin, files: needs.files, rules });
    return {
      main: window,
      page,
      place,
      answers,
      async close() {
        await leaving.close();
        return page.closed;
      },
    };
  }

  /** Only the main window's page opens windows, and only those that the program knows. */
  function openChild(attached: Attached, url: string, opener: string): boolean {
    const wanted = opener === main?.id ? rules.child(url) : null;
    if (!wanted) {
      if (pages.has(opener)) rules.outside(url);
      return false;
    }
    const page = addPage(attached, childScripts);
    if (!wanted.frame) {
      const { window, receivers, choosing } = createOverlayWindow({ page, screen: needs.screen, options: wanted });
      page.receive({ ...services(page, choosing), ...receivers });
      rules.opened(url, window);
      return true;
    }
    needs.screen.newWindows?.letGo();
    const place = new WindowPlace(connection, page, wanted);
    page.receive({ ...services(page), window: ({ event }) => event === 'moved' && place.look() });
    rules.opened(url, createChildWindow(page, place, wanted));
    return true;
  }

  const [windows] = await Promise.all([
    watchTargets({ connection, opened: openChild }).then(openMain),
    permissions.start(),
    requests.start({
      origin,
      answer: rules.answer,
      isWindow: (frame) => pages.has(frame),
      // the other windows are written by the page, and stay as they are
      admits: (url, frame) => frame === main?.id && (rules.shows?.(url) ?? true),
      refused: rules.outside,
    }),
  ]);
  return windows;
}
