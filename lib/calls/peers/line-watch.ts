import type { Clock } from '../../flow/clock.ts';

export type LineWatchNeeds = {
  readonly connection: RTCPeerConnection;
  readonly clock: Clock;
  /** The time limit for a new connection. Without any path to the far side, the engine waits for ever. */
  readonly openingMs: number;
  /** Makes both sides look for another path for the same connection. */
  findNewWay(): void;
  onConnected(): void;
  /** The connection cannot be repaired. */
  onFailed(): void;
};

/** Most connections recover by themselves within this time. */
const GRACE_MS = 3000;
const RESTART_MS = 15_000;

/** Watches a connection's state until it is stopped. */
export function watchLine({ connection, clock, openingMs, findNewWay, onConnected, onFailed }: LineWatchNeeds) {
  let isRestarting = false;
  let hasConnected = false;
  let isStopped = false;
  let stopWaiting = clock.later(onFailed, openingMs);

  function restart(): void {
    findNewWay();
    // without a time limit, repeated restarts would never end in a failure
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
    if (isRestarting) return; // a restart has its own time limit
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
