/** Types for the parts of this package that the program uses. It comes without any. */
declare module 'x11' {
  /** Gives true when the error was taken care of; any other goes to `error` listeners. */
  type Reply<T> = (error: Error | null, value: T) => boolean;
  type Sent = (error: Error | null) => boolean;

  export type XEvent = {
    readonly name: string;
    /** The window whose listener got the event. Most events are about that one, and `ConfigureNotify` about `wid1`. */
    readonly wid: number;
    readonly wid1?: number;
    readonly parent?: number;
    readonly overrideRedirect?: boolean | number;
    /** For events of the pointer: the button, and the pointer's place in the window. */
    readonly keycode?: number;
    readonly x?: number;
    readonly y?: number;
  };
  type Property = { readonly type: number; readonly data: Buffer };
  type Place = { x?: number; y?: number; width?: number; height?: number; sibling?: number; stackMode?: number };
  type Attributes = { eventMask?: number; overrideRedirect?: number; backgroundPixel?: number };

  export interface XClient {
    on(event: 'event', listener: (event: XEvent) => void): void;
    on(event: 'error' | 'end', listener: (error?: Error) => void): void;
    terminate(): void;
    AllocID(): number;
    InternAtom(onlyIfThere: boolean, name: string, reply: Reply<number>): void;
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      reply: Reply<Property>,
    ): void;
    QueryTree(window: number, reply: Reply<{ readonly parent: number; readonly children: readonly number[] }>): void;
    QueryPointer(window: number, reply: Reply<{ readonly rootX: number; readonly rootY: number }>): void;
    GetGeometry(
      window: number,
      reply: Reply<{ readonly xPos: number; readonly yPos: number; readonly width: number; readonly height: number }>,
    ): void;
    GetWindowAttributes(
      window: number,
      reply: Reply<{ readonly mapState: number; readonly overrideRedirect: number }>,
    ): void;
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      reply: Reply<{ readonly destX: number; readonly destY: number }>,
    ): void;
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      border: number,
      depth: number,
      kind: number,
      visual: number,
      attributes: Attributes,
      sent: Sent,
    ): void;
    ChangeWindowAttributes(window: number, attributes: Attributes, sent: Sent): void;
    ConfigureWindow(window: number, place: Place, sent: Sent): void;
    ReparentWindow(window: number, parent: number, x: number, y: number, sent: Sent): void;
    MapWindow(window: number, sent: Sent): void;
    UnmapWindow(window: number, sent: Sent): void;
    SendEvent(to: number, propagate: 0, mask: number, event: object, sent: Sent): void;
    DestroyWindow(window: number, sent: Sent): void;
    SetInputFocus(window: number, revertTo: number, sent: Sent): void;
    require(name: 'shape', loaded: (error: Error | null, extension: Shape) => void): void;
    require(name: 'randr', loaded: (error: Error | null, extension: Randr) => void): void;
  }

  export interface Shape {
    Rectangles(
      operation: number,
      kind: number,
      window: number,
      x: number,
      y: number,
      parts: readonly (readonly [x: number, y: number, width: number, height: number])[],
    ): void;
    Mask(operation: number, kind: number, window: number, x: number, y: number, bitmap: number): void;
  }

  export interface Randr {
    SelectInput(window: number, mask: number): void;
    GetScreenResourcesCurrent(window: number, reply: Reply<{ readonly outputs: readonly number[] }>): void;
    GetOutputInfo(output: number, time: 0, reply: Reply<{ readonly crtc: number; readonly name: string }>): void;
    GetCrtcInfo(
      crtc: number,
      time: 0,
      reply: Reply<{ readonly x: number; readonly y: number; readonly width: number; readonly height: number }>,
    ): void;
  }

  export type XDisplay = {
    readonly client: XClient;
    readonly screen: readonly { readonly root: number }[];
    readonly resource_mask: number;
  };

  const x11: {
    createClient(
      options: { readonly disableBigRequests: true; readonly shm: false },
      connected: (error: Error | undefined, display: XDisplay) => void,
    ): XClient;
  };
  export default x11;
}
