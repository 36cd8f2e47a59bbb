import type { MenuCommand, RoomMenuState } from './menu-commands.ts';

/**
 * The only way from a page into the desktop process, and the types of the values that cross it. The web build has no such
 * object: a page that finds it runs on the desktop.
 */

export type Rect = { readonly x: number; readonly y: number; readonly width: number; readonly height: number };
export type ShareAreaMode = 'frame' | 'preview';

/** Whether the frame around a shared area lies wholly on one display, and why the last share of it was refused. */
export type AreaCheck = { readonly fits: boolean; readonly refusal: 'placement' | 'source' | null };

export type CaptureSource =
  { readonly kind: 'window'; readonly captureId: string } | { readonly kind: 'screen'; readonly displayId: string };

export type RedactionState = {
  readonly boxes: readonly { readonly id: string; readonly on: boolean; readonly bounds: Rect }[];
  readonly displays: readonly { readonly id: string; readonly bounds: Rect; readonly scaleFactor: number }[];
  readonly source: CaptureSource | null;
  readonly settleUntil: number;
};

export type CompositorCommand =
  { readonly op: 'stroke'; readonly points: unknown } | { readonly op: 'clear' } | { readonly op: 'stop' };

export type NoticeContent = {
  readonly title: string;
  readonly body: string;
  readonly tag: string;
  readonly roomId: string;
  readonly silent: boolean;
};

export type AttachmentKind = 'image' | 'audio' | 'video';
export type AttachmentMetadata = {
  readonly name: string;
  readonly type: string;
  readonly kind: AttachmentKind;
  readonly size: number;
};

export type UpdaterState = {
  readonly phase: 'disabled' | 'idle' | 'checking' | 'downloading' | 'ready' | 'error';
  readonly version?: string;
  readonly message?: string;
  readonly unverified?: true;
};

/** What the page says about the account on screen, for the call relay that this computer may run. */
export type RelayContext = {
  readonly participant?: string;
  readonly relays: readonly string[];
  readonly handPaired: boolean;
};

export type RelayHostState = {
  readonly available: boolean;
  readonly blocked: boolean;
  readonly wanted: boolean;
  readonly startOnOpen: boolean;
  readonly today: number;
  readonly dailyLimit: number;
  readonly status: 'off' | 'starting' | 'running' | 'stopping' | 'failed' | 'cannot-host';
  readonly error?: { readonly code: string; readonly message: string };
  readonly reason?: string;
  readonly reasonText?: string;
  readonly mapping?: unknown;
  readonly counts?: unknown;
  readonly control?: { readonly relays: number };
  readonly urls?: readonly string[];
  readonly allocationPorts?: number;
  readonly local?: { readonly host: string; readonly port: number };
  readonly via?: 'vpn';
  /** A made-up outcome of a check from another device, for developers who work on the page. */
  readonly preview?: { readonly check: string };
};

/** The call relay of this computer, as the page reaches it. */
export type RelayPairing = {
  readonly v: 1;
  readonly endpoint: string;
  readonly id: string;
  readonly secretKey: string;
  readonly participant: string;
  readonly local: { readonly host: string; readonly port: number };
};

export type RelayView = { readonly state: RelayHostState; readonly pairing: RelayPairing | null };

type Remove = () => void;

/** The page's `quendleDesktop`: 50 members, frozen, in this order. */
export type QuendleDesktop = {
  onWirrelPairing(listener: (fragment: string) => void): void;
  readonly titleBar: 'inset' | null;
  onWindowState(listener: (state: { readonly fullScreen: boolean }) => void): Remove;
  readonly supportsShareArea: boolean;
  readonly shareAreaMode: ShareAreaMode | null;
  armShareArea(): Promise<boolean>;
  shareAreaState(): Promise<Rect | null>;
  shareAreaCheck(): Promise<AreaCheck | null>;
  readonly platform: string;
  openDeviceSettings(kind: 'microphone' | 'camera' | 'sound'): Promise<boolean>;
  screenAccess(): Promise<string>;
  ownCaptureIds(): Promise<readonly string[]>;
  shareAreaAction(action: string, value?: unknown): void;
  readonly supportsRedaction: boolean;
  marksAction(action: string, value?: unknown): void;
  onMarksDrawing(listener: (drawing: boolean) => void): Remove;
  readonly supportsCompositorMarks: boolean;
  compositorMarksBegin(lease: string, kind: 'window' | 'screen'): Promise<boolean>;
  compositorMarksPaint(lease: string, strokes: unknown): void;
  compositorMarksEnd(lease: string): void;
  onCompositorMark(listener: (lease: string, command: CompositorCommand) => void): Remove;
  redactionBegin(): Promise<RedactionState | null>;
  redactionState(): Promise<RedactionState | null>;
  redactionAction(id: string | null, action: string, value?: unknown): void;
  onRedactionState(listener: (state: RedactionState) => void): Remove;
  onShareAreaState(listener: (area: Rect | null) => void): Remove;
  onShareAreaCheck(listener: (check: AreaCheck) => void): Remove;
  setUnread(count: number): void;
  notify(content: NoticeContent): void;
  clearRoomNotices(roomId: string): void;
  clearNotice(tag: string): void;
  /** The listener gets the id of a room from a notice, or the address of an invitation that the system opened. */
  onOpenRoom(listener: (room: string) => void): Remove;
  setRoomMenuState(state: RoomMenuState): void;
  onMenuCommand(listener: (command: MenuCommand) => void): Remove;
  setCallActive(active: boolean): void;
  setRelayContext(context: RelayContext): void;
  relayState(): Promise<RelayView | null>;
  relayStart(): Promise<boolean>;
  relayStop(): Promise<boolean>;
  relaySetStartOnOpen(on: boolean): Promise<boolean>;
  relayRemoveKeys(): Promise<boolean>;
  onRelayState(listener: (view: RelayView) => void): Remove;
  updateState(): Promise<UpdaterState>;
  yarnelRoomWindowReady(): Promise<boolean>;
  installUpdate(): Promise<boolean>;
  onUpdateState(listener: (state: UpdaterState) => void): Remove;
  beginAttachment(metadata: AttachmentMetadata): Promise<string | null>;
  writeAttachment(id: string, chunk: Uint8Array, finish: boolean): Promise<boolean>;
  closeAttachment(id: string): Promise<void>;
  closeAttachments(): Promise<void>;
};
