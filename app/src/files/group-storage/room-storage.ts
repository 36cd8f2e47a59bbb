import type { GroupStorage } from './group-storage.ts';

/** What a room says of where its files go. */
export type RoomStorage = {
  /** The group's computers. None when the group has taken its storage back; null when it never had any. */
  readonly nodes: readonly string[] | null;
  readonly group: GroupStorage;
  /** Files go elsewhere from now on, or there may be a way for those that wait. */
  onChange(listener: () => void): () => void;
};
