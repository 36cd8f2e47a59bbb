/**
 * How two devices try to reach each other, in this order: directly, by somebody else on the call, by a server that the room has
 * named, or over relays as well.
 */
export type RouteTier = 'direct' | 'assist' | 'forwarder' | 'turn';

/** So long they try before they try otherwise. Without any way the engine itself waits for ever. */
export const OPENING_MS: Readonly<Record<RouteTier, number>> = {
  direct: 10_000,
  assist: 10_000,
  forwarder: 8000,
  turn: 20_000,
};
