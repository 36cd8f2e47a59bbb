import type { Rect, UpdaterState } from '../../../lib/desktop-bridge.ts';
import type { Off, Point, Screen } from './screen.ts';

/**
 * All that the desktop process knows of the browser engine and the operating system. `chromium/` and `linux/` beside
 * this file implement it; `fake-shell.ts` serves unit tests.
 */

export type { Off, Point, Rect };
export type Display = {
  readonly id: string;
  readonly bounds: Rect;
  readonly workArea: Rect;
  readonly scaleFactor: number;
};

/**
 * Who sent a request. Filled in from the engine's own knowledge, never from what the page says. `url` is the address that
 * the window shows, whichever of its frames asks.
 */
export type Sender = { readonly mainWindow: boolean; readonly mainFrame: boolean; readonly url: string };

export type PageRequest = {
  readonly url: string;
  readonly method: string;
  readonly range?: string;
};
export type Reply = {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: Uint8Array;
};

/** A server on this computer that programs find by a name. */
export type LocalName = {
  readonly name: string;
  /** The port of the server's website, when it is not the usual one. */
  readonly port?: number;
};

/** A question box over the main window. The first button is the safe one: it has the focus, and Escape answers it. */
export type Question = {
  readonly message: string;
  readonly detail: string;
  readonly buttons: readonly string[];
};

/** Standard items, which the shell labels and carries out itself. */
export type MenuRole =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'delete'
  | 'selectAll'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'togglefullscreen'
  | 'minimize'
  | 'close'
  | 'quit'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide';

export type MenuItem = {
  readonly label?: string;
  readonly type?: 'separator' | 'radio' | 'submenu';
  readonly role?: MenuRole;
  /** Keys such as `CmdOrCtrl+N`: Command on macOS, Control elsewhere. */
  readonly accelerator?: string;
  readonly enabled?: boolean;
  readonly checked?: boolean;
  readonly submenu?: readonly MenuItem[];
  readonly click?: () => void;
};

/** The place at which the person has asked for a context menu, in any window of the program. */
export type ContextClick = {
  readonly suggestions: readonly string[];
  readonly editable: boolean;
  readonly canCut: boolean;
  readonly canCopy: boolean;
  readonly canPaste: boolean;
  readonly canSelectAll: boolean;
  readonly link: string;
  replaceMisspelling(word: string): void;
  copyText(text: string): void;
};

export interface Shell {
  readonly platform: string;
  /** True: this process holds the profile. False: `args` went to the program that does. */
  lock(args: readonly string[], second: (args: readonly string[]) => void): Promise<boolean>;
  /** Opens the main window, still empty: nothing is loaded before `load`. */
  openMain(options: MainOptions, rules: MainRules): Promise<MainWindow>;
  openViewer(options: ViewerOptions): Promise<Viewer>;
  displays(): Promise<readonly Display[]>;
  onDisplays(changed: () => void): Off;
  cursor(): Promise<Point>;
  /** Whether windows without a frame can be placed over everything else. */
  hasScreen(): Promise<boolean>;
  /** Prepares the screen for such windows. Called before the page opens the first of them. */
  openScreen(): Promise<void>;
  /** The display that a screen share names like this, such as `screen:356:0`. */
  displayOf(captureId: string): Promise<Display | undefined>;
  /** The names that screen shares give the program's own windows, but for the last number: `window:<native id>:0`. */
  captureIds(): Promise<readonly string[]>;
  /** Reports the place of another program's window at each change. Null while the window cannot be seen. */
  follow(captureId: string, report: (bounds: Rect | null) => void): Off;
  /** `sleep` is awaited, for as long as the system lets a program hold it up. */
  power(sleep: () => Promise<unknown>, wake: () => void): Off;
  /** Keeps the computer from falling asleep until the result is called. */
  keepAwake(): Off;
  badge(count: number): void;
  /** Opens an address with the system's own program for it. */
  openOutside(url: string): Promise<boolean>;
  claimScheme(scheme: string): Promise<void>;
  readonly keys: KeyStorage;
  /** Asked before every quit; false keeps the program running. */
  beforeQuit(allow: () => Promise<boolean>): void;
  quit(): void;
  /**
   * Starts the program anew once this process has let go of the profile. False when the person stays. `next` is asked then.
   */
  relaunch(args: readonly string[], next?: Next): Promise<boolean>;
  /** Tells the person something when there is no window to say it in. */
  sayFailure(sentence: string): Promise<void>;
}

/** The part of the shell that differs between operating systems. Each one has a folder beside this file. */
export type System = Pick<
  Shell,
  'power' | 'keepAwake' | 'badge' | 'openOutside' | 'claimScheme' | 'keys' | 'sayFailure'
> & {
  /**
   * Shows a notice, and gives what takes it back. Null where no program of the system shows any. Absent where the engine's
   * own notices look like the program's.
   */
  notify?(content: NoticeContent, tell: (event: NoticeEvent) => void): Promise<Off | null>;
  /** The region by whose habits times are written, such as "de_AT". Absent or null where the engine finds it by itself. */
  readonly region?: string | null;
  /** The screen, on systems where programs may place their windows over all others. */
  readonly screen?: { isThere(): Promise<boolean>; open(): Promise<Screen> };
};

/** Another executable to try first, or what starts the program when this process has ended. */
export type Next = () => Promise<string | Helper | undefined>;
export type Helper = { readonly helper: string; readonly args: readonly string[] };

/** The system's storage for secrets. Without one `available` is false, and nothing may be kept in its place. */
export interface KeyStorage {
  available(): Promise<boolean>;
  seal(text: string): Promise<Uint8Array>;
  unseal(data: Uint8Array): Promise<string>;
}

export type MainOptions = {
  readonly title: string;
  readonly bounds: Partial<Rect>;
  readonly minimum: { readonly width: number; readonly height: number };
  readonly maximized: boolean;
  readonly preload: Preload;
};

/**
 * A script that runs in the page's own world before any script of the page, in the main window and in the windows that
 * the page writes itself. It sees its `switches` and the `BridgePort` given to it, and nothing else of the desktop.
 */
export type Preload = {
  readonly script: string;
  readonly mainSwitches: readonly string[];
  readonly childSwitches: readonly string[];
};

/** The decisions that the shell leaves to the program. */
export type MainRules = {
  /** Every https request to the program's own origin; `network` lets it through. */
  answer(request: PageRequest): Promise<Reply | 'network'>;
  /** Whether the main window may go to an address of the program's own origin; any of them when absent. */
  shows?(url: string): boolean;
  /** An expression that is false in a page that has not begun. Such a page may answer all the same, and be of no use to the person. */
  readonly hasBegun: string;
  readonly updates: WayOut;
  /** A request or a message over the bridge. What it gives or resolves to is the page's answer. */
  call(channel: string, args: readonly unknown[], from: Sender): unknown;
  /** Granted to the program's own origin; all others are denied. */
  readonly permissions: readonly string[];
  /** Asked when a connection to this computer or its network was blocked. */
  localNetwork(): Promise<boolean>;
  /** Judges what the person chose to share; false ends the share before the page has it. */
  capture(source: { readonly id: string }, from: 'main' | 'area'): Promise<boolean>;
  /** The window that the page gets for an address that it opens. Null refuses the window. */
  child(url: string): ChildOptions | null;
  opened(url: string, window: ChildWindow): void;
  /** A navigation or a window that was refused: the address may be one for the person's browser. */
  outside(url: string): void;
  contextMenu(click: ContextClick): readonly MenuItem[];
  /** Asked each time that the main window is to close; false keeps it open. */
  close(): Promise<boolean>;
  /** Asked when the page objects to being closed; false keeps it open. */
  unload(): Promise<boolean>;
};

/** The way out of a page that hangs: a newer version of the program may have mended it. */
export type WayOut = {
  /** Looks for a newer version at once. */
  check(): void;
  state(): UpdaterState;
  /** Leaves the page for the version that is ready. False when the program could not restart. */
  install(): Promise<boolean>;
};

export interface MainWindow {
  url(): string;
  /** Shows a page in a window that is still empty. No secret may stand in its address: the engine writes that down. */
  load(url: string): Promise<void>;
  /** Rejects when calls from this window would show peers the addresses of the local network. */
  hidesAddresses(): Promise<void>;
  send(channel: string, ...args: readonly unknown[]): void;
  /** Restores, raises and focuses the window. */
  show(): Promise<void>;
  /** Closes the way a person does, asking `MainRules.close` first. */
  close(): void;
  destroy(): void;
  /** The normal bounds, also while the window is maximised. */
  state(): { readonly bounds: Rect; readonly maximized: boolean };
  ask(question: Question): Promise<number>;
  menu(items: readonly MenuItem[]): void;
  notify(content: NoticeContent): Notice;
  /** `gone`: the page's process ended. `navigate`: the main frame began a navigation, within its document or away. */
  on(event: 'closed' | 'gone' | 'focus' | 'blur' | 'shown' | 'navigate' | 'document', listener: () => void): Off;
}

export type NoticeContent = { readonly title: string; readonly body: string; readonly silent: boolean };
export type NoticeEvent = 'show' | 'click' | 'close' | 'failed';

export interface Notice {
  close(): void;
  on(event: NoticeEvent, listener: () => void): Off;
}

export type ChildOptions = {
  readonly title: string;
  readonly bounds?: Partial<Rect>;
  readonly minimum?: { readonly width: number; readonly height: number };
  /**
   * Without a frame, the window is the program's own to place: over everything, on all workspaces, and seen once it has a shape.
   */
  readonly frame: boolean;
};

export interface ChildWindow {
  bounds(): Rect;
  setBounds(bounds: Rect): void;
  /** Cuts the window to these parts. The pointer reaches the programs beneath elsewhere. Null gives the window back whole. */
  setShape(parts: readonly Rect[] | null): void;
  /** Adds the painted parts of the page's canvases to the window's shape. The pointer goes through those. */
  shapeByPicture(): void;
  /** The page hears of the pointer everywhere within the bounds. */
  takeMouse(on: boolean): void;
  /** Keeps the window over everything, or just below the program's main window. */
  onTop(on: boolean): void;
  /** Keeps the window just above that one of another program, and below all windows that lie over that. */
  above(captureId: string): void;
  show(on: boolean): void;
  /** Gives this window the keyboard, after a press in it. */
  focus(): void;
  close(): void;
  on(event: 'move' | 'resize' | 'closed', listener: () => void): Off;
}

/** A window with storage of its own in memory, no bridge, and nothing to load but what `answer` gives it. */
export type ViewerOptions = {
  readonly url: string;
  readonly title: string;
  answer(request: PageRequest): Promise<Reply>;
};

export interface Viewer {
  close(): void;
  on(event: 'closed' | 'gone', listener: () => void): Off;
}
