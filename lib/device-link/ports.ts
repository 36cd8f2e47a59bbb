/** One way to a home server: it was paired with this browser. */
export type Box = {
  readonly routeId: string;
  /** `ws://<52 letters>/events`: found by the device link alone. */
  readonly eventUrl: string;
};

export type LinkRequest = {
  readonly routeId: string;
  readonly method: 'GET' | 'PUT' | 'POST' | 'DELETE';
  readonly path: string;
  /** Empty for none. */
  readonly authorization: string;
  readonly body: Uint8Array;
};

export type LinkAnswer = {
  readonly status: number;
  readonly body: Uint8Array;
  /** With 403: it was the witness that refused, not the home server before it. */
  readonly witnessRefused?: boolean;
};

export type LinkListener = {
  onText(text: string): void;
  /** Once, whoever ended it. */
  onClosed(reason?: string): void;
};

export type LinkSocket = {
  sendText(text: string): unknown;
  disconnect(): unknown;
};

/** What rooms and files see of the way to a person's home servers. All fail with the sentence that is shown. */
export interface DeviceLink {
  /** Those that can be reached now. */
  boxes(): readonly Box[];
  request(request: LinkRequest): Promise<LinkAnswer>;
  openSocket(eventUrl: string, routeId: string, listener: LinkListener): Promise<LinkSocket>;
}

/** As routes are named, by the engine and in records. */
export const isRouteId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9._:-]{1,128}$/.test(value);
