import type { Clock } from '../../flow/clock.ts';

export type LineWatchNeeds = {
  readonly connection: RTCPeerConnection;
  readonly clock: Clock;
  /** Without any way to the far side the engine waits for ever. */
  readonly openingMs: number;
  /** Makes the two look for another way on the connection that stands. */
  findNewWay(): void;
  onConnected(): void;
  /** It cannot be mended from here. */
  onFailed(): void;
};

/** Most lines come back by themselves within so long. */
const GRACE_MS = 3000;
const RESTART_MS = 15_000;

/** Looks after the line of a connection, until it is stopped. */
export function watchLine({ connection, clock, openingMs, findNewWay, onConnected, onFailed }: LineWatchNeeds) {
  let isRestarting = false;
  let hasConnected = false;
  let isStopped = false;
  let stopWaiting = clock.later(onFailed, openingMs);

  function restart(): void {
    findNewWay();
    // whoever looks again and again would otherwise never hear that there is none
    if (connection.connectionState !== 'connected' && (isRestarting || !hasConnected)) return;
    stopWaiting();
    isRestarting = true;
    stopWaiting = clock.later(() => {
      isRestarting = false;
      if (connection.connectionState !== 'connected') onFailed();
    }, RESTART_MS);
  }

  connection.addEventListener('connectionstatechange', () => {
    if (isStopped) return;
    const state = connection.connectionState;
    if (state === 'connected') {
      hasConnected = true;
      isRestarting = false;
      stopWaiting();
      onConnected();
      return;
    }
    if (isRestarting) return; // which has its own time
    if (state === 'failed') {
      if (hasConnected) restart();
      else onFailed();
    } else if (state === 'disconnected' && hasConnected) {
      stopWaiting();
      stopWaiting = clock.later(() => connection.connectionState !== 'connected' && restart(), GRACE_MS);
    }
  });

  return {
    restart,
    stop() {
      isStopped = true;
      stopWaiting();
    },
  };
}
