import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';

export type JoinRuleNeeds = {
  readonly policy: RoomPolicy | null;
  /** Somebody in the room lets each newcomer in. */
  readonly asks: boolean;
};

/** Who may come into a room, in few words. */
export function joinRule({ policy, asks }: JoinRuleNeeds): string {
  if (policy?.members) return 'Only members can join';
  return asks ? 'People ask to join' : 'Anyone with the link can join';
}
