import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { type Endpoints, ORIGIN } from '../../lib/config/endpoints.ts';
import type { ShareAreaMode, UpdaterState } from '../../lib/desktop-bridge.ts';
import { webOriginOf } from '../../lib/links/own-links.ts';
import { createAppMenu } from './app-menu.ts';
import { writeAtomically } from './atomic-file.ts';
import { AttachmentWindows } from './attachment-windows.ts';
import { SHARE_AREA_SWITCH } from './bridge/bridge-port.ts';
import { createChannels, relayView } from './bridge/channels.ts';
import { createCompositorDrawing } from './bridge/compositor-drawing.ts';
import { createDeviceSettings } from './bridge/device-settings.ts';
import { noRelayHosting, type RelayHosting } from './call-relay/relay-hosting.ts';
import { createCallState } from './call-state.ts';
import { createCloseGuard, RELAY_STILL_RUNS } from './close-guard.ts';
import { DesktopNotices } from './desktop-notices.ts';
import { createMainWindow } from './main-window.ts';
import { createLinkOpener, invitationIn, withoutLinks } from './open-link.ts';
import { createPageFiles, readShippedEndpoints } from './page-files.ts';
import { type ProgramFiles, readText } from './program-files.ts';
import { createShareTools } from './share-tools/create-share-tools.ts';
import { judgeShares } from './share-tools/judge-share.ts';
import { createToolWindows } from './share-tools/tool-windows.ts';
import type { Shell } from './shell/shell.ts';
import { startDetached } from './shell/start-detached.ts';
import { createUnreadBadge } from './unread-badge.ts';
import { createInstallUpdate } from './updates/install-update.ts';
import { noUpdates, type Updater } from './updates/updater.ts';
import { createWindowMemory } from './window-state.ts';

export type DesktopNeeds = {
  readonly shell: Shell;
  readonly version: string;
  readonly files: ProgramFiles;
  /** The folder with the files that other programs open. */
  readonly folder: string;
  readonly profile: string;
  readonly args: readonly string[];
  /** The desktop environment's name, as the system gives it. */
  readonly environment?: string | undefined;
  /** Called when the program cannot go on. It says why and ends. */
  failed(error: unknown): unknown;
  /** Only an installed program claims links for itself. */
  readonly installed?: InstalledProgram | undefined;
  /** Servers for this run, in place of all that the program was built with: none of its addresses counts then. */
  readonly endpoints?: Endpoints | undefined;
  /** True in tests: the window is not on the screen, and the page reaches this computer's relays without a question. */
  readonly automated?: boolean;
  hosting?(changed: () => void): RelayHosting;
  /** How a part of the screen is shared, where this computer offers the tools for it. */
  readonly shareArea?: ShareAreaMode | undefined;
};

/** The check whether calls hide this computer's addresses opens a connection in the page, so it waits until the page is drawn. */
const PAGE_STARTS_MS = 1000;

type InstalledProgram = {
  /** Called when the window is open. The page loads after that. */
  windowStands(): Promise<void>;
  /** `args`: those with which the program starts again. */
  updates(changed: (state: UpdaterState) => void, args: readonly string[]): Updater;
};

/**
 * Makes the objects of the desktop process, once, and opens the main window. Gives false when the program already runs
 * on this profile: it has the arguments then, and this process has nothing left to do.
 */
export async function startDesktop(needs: DesktopNeeds): Promise<boolean> {
  const { shell, files, folder, args, automated = false } = needs;
  const { platform } = shell;
  const { host, reports } = needs.endpoints ?? (await readShippedEndpoints(files)) ?? {};
  const origin = webOriginOf(ORIGIN, host);
  const window = () => main.current();
  const send = (channel: string, ...values: readonly unknown[]) => window()?.send(channel, ...values);
  let suspended = false;

  const hosting = (needs.hosting ?? (() => noRelayHosting))(() => {
    menu.apply();
    send('desktop:wirrel-relay-state', relayView(hosting));
  });
  const updates =
    needs.installed?.updates((state) => send('desktop:update-state', state), withoutLinks(args, origin)) ?? noUpdates;
  const hostingFailed = async () => void (await main.ask(RELAY_STILL_RUNS));

  const tools = needs.shareArea ? createShareTools(needs.shareArea, { shell, owner: window, send }) : {};
  const call = createCallState({
    keepAwake: shell.keepAwake,
    ended() {
      tools.area?.close();
      tools.redaction?.closeAll();
      tools.marks?.close();
      void drawing?.stop();
    },
  });
  const drawing =
    tools.compositor &&
    createCompositorDrawing({
      marks: tools.compositor,
      call,
      send,
      notify: (content) => void window()?.notify({ ...content, silent: false }),
      ask: (question) => main.ask(question),
      openGuide: () =>
        shell.openOutside(pathToFileURL(join(folder, needs.installed ? 'drawing' : 'compositors', 'README.md')).href),
    });
  const guard = createCloseGuard({
    call,
    hosting,
    suspended: () => suspended,
    hasWindow: () => window() !== undefined,
    ask: (question) => main.ask(question),
  });
  const links = createLinkOpener(window, origin);

  const notices = new DesktopNotices({
    supported: () => window() !== undefined,
    create(content) {
      const shown = window();
      if (!shown) throw new Error('No window to notify from');
      return shown.notify(content);
    },
    open(roomId) {
      void window()?.show();
      send('desktop:open-room', roomId);
    },
    shown: () => unread.refresh(),
    now: () => performance.now(),
  });
  const unread = createUnreadBadge({ badge: shell.badge, notices });

  const pages = createPageFiles({
    files,
    loopbackSockets: automated,
    ...(needs.endpoints && { endpoints: needs.endpoints }),
  });
  const attachments = new AttachmentWindows({
    openViewer: shell.openViewer,
    randomId: () => randomBytes(32).toString('hex'),
    answerPageRequest: pages.answerPageRequest,
  });

  const menu = createAppMenu({
    platform,
    window,
    hosting,
    hostingFailed,
    about: () => void main.about(),
    reportAbuse: reports === undefined ? undefined : () => void main.external(reports),
  });

  const installUpdate = createInstallUpdate({
    call,
    hosting,
    updates,
    hostingFailed,
    stillRunning: () => !suspended && !guard.leaving,
    pause,
  });

  const channels = createChannels({
    address: () => window()?.url(),
    call,
    hosting,
    updates,
    installUpdate: installUpdate.fromPage,
    tools,
    drawing,
    notices,
    unread,
    menu,
    attachments: {
      begin: (metadata) => withWindow((owner) => attachments.begin(owner, metadata), null),
      write: (id, chunk, finish) => withWindow((owner) => attachments.write(owner, String(id), chunk, finish), false),
      close: (id) => void withWindow((owner) => attachments.close(owner, String(id)), false),
      closeAll: () => void withWindow((owner) => attachments.closeOwner(owner), 0),
    },
    links,
    openDeviceSettings: createDeviceSettings({
      platform,
      desktop: needs.environment ?? '',
      start: startDetached,
      open: shell.openOutside,
    }),
    captureIds: shell.captureIds,
    // Only macOS keeps a record of its own, and the engine asks for that when a share begins.
    screenAccess: platform === 'darwin' ? 'not-determined' : 'granted',
  });

  function withWindow<T>(use: (owner: NonNullable<ReturnType<typeof window>>) => T, otherwise: T): T {
    const owner = window();
    return owner ? use(owner) : otherwise;
  }

  const main = createMainWindow({
    shell,
    version: needs.version,
    preload: {
      script: await readText(files, 'desktop/page/preload.js'),
      switches: needs.shareArea ? [`${SHARE_AREA_SWITCH}=${needs.shareArea}`] : [],
    },
    memory: createWindowMemory({ file: join(needs.profile, 'window-state.json'), write: writeAtomically }),
    files: pages,
    call,
    guard,
    channels,
    toolWindows: createToolWindows(tools, needs.shareArea === 'preview'),
    capture: judgeShares(shell, tools),
    updates: { check: updates.check, state: updates.state, install: installUpdate.fromHangingPage },
    openHere: links.open,
    async opened(opened) {
      menu.apply();
      opened.on('focus', unread.refresh);
      opened.on('shown', unread.refresh);
      for (const end of ['document', 'gone', 'closed'] as const) opened.on(end, links.pageEnded);
      await needs.installed?.windowStands();
      // before the page has loaded: a page that hangs at its start never does, and needs the next version
      updates.start();
    },
    closed() {
      unread.set(0);
      shell.quit();
    },
    gone: () => void hosting.stop(),
  });

  const second = (others: readonly string[]) => {
    const link = invitationIn(others, origin);
    if (link === undefined) void window()?.show();
    else links.open(link);
  };
  // Automated runs stand side by side on profiles of their own.
  if (!automated && !(await shell.lock(args, second))) return false;

  const link = invitationIn(args, origin);
  if (link !== undefined) links.open(link);
  shell.beforeQuit(async () => {
    const leaves = await guard.quit();
    if (leaves) attachments.closeAll();
    return leaves;
  });

  const fail = async (error: unknown) => {
    await hosting.stop({ block: true });
    await needs.failed(error);
  };
  await main.open().catch(fail);
  void pause(PAGE_STARTS_MS, undefined, { ref: false })
    .then(() => main.current()?.hidesAddresses())
    .catch(fail);
  shell.power(
    () => {
      suspended = true;
      return hosting.stop({ block: true });
    },
    () => {
      suspended = false;
      if (!guard.quitting) void hosting.resume({ restart: true });
    },
  );
  if (needs.installed) void shell.claimScheme('quendle');
  return true;
}
