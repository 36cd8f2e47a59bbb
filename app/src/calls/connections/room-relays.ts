import type { TurnLogin } from '../../../../lib/calls/ice/turn-settings.ts';

/** Relays that members of a room run, as far as this device may use them. */
export type RoomRelays = {
  /**
   * To be called before a call. A member who hides their address cannot do without a relay, so this waits longer then, and may
   * ask the person.
   */
  prepare(hidesAddress: boolean): Promise<void>;
  readonly logins: readonly TurnLogin[];
  onChange(listener: () => void): () => void;
};
