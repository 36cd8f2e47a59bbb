/** What there is where a browser's own worker runs, which the types of pages lack. */
export type WorkerScope = Pick<EventTarget, 'addEventListener'> & {
  readonly registration: ServiceWorkerRegistration;
  readonly clients: {
    matchAll(options: {
      readonly type: 'window';
      readonly includeUncontrolled: true;
    }): Promise<readonly WorkerClient[]>;
    openWindow(url: string): Promise<unknown>;
  };
};

type WorkerClient = { readonly url: string; focus(): Promise<unknown>; postMessage(message: unknown): void };

/** The browser lets the worker live until the promise has settled. */
export type WorkerEvent = Event & { waitUntil(work: Promise<unknown>): void };
