import type { DeviceBoard } from '../../../lib/board/store/boards-here.ts';

/** What is said of a board beside its name. */
export function boardListTag({ localOnly, ended, kind }: Pick<DeviceBoard, 'localOnly' | 'ended' | 'kind'>): string {
  if (localOnly) return 'On this device only';
  if (ended) return 'Read-only';
  return kind === 'joined' ? 'Joined' : 'Shared';
}
