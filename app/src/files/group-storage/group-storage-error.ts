/** Why the group's storage does not take or give a file now, in the words that the person reads. */
export const GROUP_STORAGE_NOTICES = {
  'no-grant': 'Group files will be available once the keeper has let this device in.',
  unreachable: 'Waiting for the group’s storage.',
  refused: 'Waiting for the group’s storage.',
  clock: 'This device’s clock is wrong, so the group’s storage refused it. Check the date and time.',
  'locked-out': 'This device is no longer let in to the group’s storage.',
  absent: 'This file is on the group’s computers, and none of them can be reached right now.',
  'node-open':
    'One of the group’s computers is giving files to anyone who asks, so this app has stopped using it. Tell the person who runs it.',
  elsewhere:
    'The files of this message are not in this window. It goes out from the window in which it was written; once that is closed, add them again.',
} as const;

/**
 * Follows the keys above, so a new notice is a new reason as well.
 */
export type HoldReason = keyof typeof GROUP_STORAGE_NOTICES;

export class GroupStorageError extends Error {
  override readonly name = 'GroupStorageError';
  /**
   * Tell cases apart by this and not by the message: `unreachable` and `refused` share one
   * sentence.
   */
  readonly reason: HoldReason;

  /**
   * Without a detail the message is the notice for the reason, so `new GroupStorageError('clock')`
   * tells the person to check the date and time.
   */
  constructor(reason: HoldReason, detail: string = GROUP_STORAGE_NOTICES[reason]) {
    super(detail);
    this.reason = reason;
  }
}
