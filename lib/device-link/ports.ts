/** A home server that was paired with this browser. */
export type Box = {
  readonly routeId: string;
  /** `ws://<52 letters>/events`, which only the device link can find. */
  readonly eventUrl: string;
};

export type LinkRequest = {
  readonly routeId: string;
  readonly method: 'GET' | 'PUT' | 'POST' | 'DELETE';
  readonly path: string;
  /** An empty text for none. */
  readonly authorization: string;
  readonly body: Uint8Array;
};

export type LinkAnswer = {
  readonly status: number;
  readonly body: Uint8Array;
  /** Present with status 403 when the witness refused, and not the home server. */
  readonly witnessRefused?: boolean;
};

export type LinkListener = {
  onText(text: string): void;
  /** Called once, whichever side closed it. */
  onClosed(reason?: string): void;
};

export type LinkSocket = {
  sendText(text: string): unknown;
  disconnect(): unknown;
};

/** The way to a person's home servers, as rooms and files use it. All functions reject with the sentence that is shown. */
export interface DeviceLink {
  /** The boxes that can be reached now. */
  boxes(): readonly Box[];
  request(request: LinkRequest): Promise<LinkAnswer>;
  openSocket(eventUrl: string, routeId: string, listener: LinkListener): Promise<LinkSocket>;
}

/** The form of route ids in the engine and in records. */
export const isRouteId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9._:-]{1,128}$/.test(value);
