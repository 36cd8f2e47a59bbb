/** How two devices try to reach each other: directly, or over relays as well. */
export type RouteTier = 'direct' | 'turn';

/** So long they try before they try otherwise. Without any way the engine itself waits for ever. */
export const OPENING_MS: Readonly<Record<RouteTier, number>> = { direct: 10_000, turn: 20_000 };
