import type { RoomRefusal } from './types.ts';

/** Ends a call of the driver. Nothing of the call is kept, and its caller gets the reason. */
export class MlsRoomError extends Error {
  override readonly name = 'MlsRoomError';

  constructor(readonly reason: RoomRefusal) {
    super(`This private group refuses: ${reason}`);
  }
}

export function mustHold(holds: boolean, reason: RoomRefusal): asserts holds {
  if (!holds) throw new MlsRoomError(reason);
}
