/**
 * How two devices try to connect, in this order: directly, through another device on the call, through a server that is named
 * in the room, or also over relays.
 */
export type RouteTier = 'direct' | 'assist' | 'forwarder' | 'turn';

/** How long each way is tried. Without any path, the engine itself waits for ever. */
export const OPENING_MS: Readonly<Record<RouteTier, number>> = {
  direct: 10_000,
  assist: 10_000,
  forwarder: 8000,
  turn: 20_000,
};
