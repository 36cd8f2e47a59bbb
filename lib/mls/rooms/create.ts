import { isHexKey, isWholeNumber } from '../../check.ts';
import { withInvitationProfile } from '../build-profile.ts';
import type { AskConsent } from '../vault/consent.ts';
import { adoptRoom } from './adopt-room.ts';
import { isRoomName } from './fields.ts';
import type { RoomCalls } from './room-calls.ts';
import { mustHold } from './room-error.ts';
import type { DriverOutcome, RoomCustody, StepReport } from './types.ts';

export type CreateOptions = {
  readonly name: string;
  readonly homeBox: string;
  /** The one that the home server has named. */
  readonly installation: string;
  /** The time until which this device may hold its leaf, in whole seconds. */
  readonly expiresAt: number;
  readonly experimentalInvitation?: boolean;
  readonly experimentalAdminInvitation?: boolean;
};

export interface RoomCreation {
  create(custody: RoomCustody, options: CreateOptions, approve: AskConsent): Promise<DriverOutcome<StepReport>>;
}

/** A group begins with this device alone, which is its admin. */
export const createRoomCreation = (rooms: RoomCalls): RoomCreation => ({
  create(custody, options, approve) {
    const { name, homeBox, installation, expiresAt } = options;
    return rooms.call(
      custody,
      async (call) => {
        const isWhole = [homeBox, installation].every(isHexKey) && isWholeNumber(expiresAt) && isRoomName(name);
        mustHold(isWhole, 'malformed');
        mustHold(withInvitationProfile(options).experimentalAdminInvitation === true, 'experimental-disabled');

        const { device, credential } = await rooms.device(call);
        const engine = await rooms.engine();
        const terms = { credential, device: device.device, homeBox, expiresAt };
        const prepared = await engine.prepareCreateAdminInvitationProfile(rooms.now(), terms, installation);
        try {
          const made = await prepared.complete(await rooms.signLeaf(call, prepared.signRequest, approve));
          const { groupId } = made.session;
          const { adminSetCommitment } = made.session.getCurrentAdminRolesV1();
          const invitation = { groupId, groupInstallation: installation, adminSetCommitment };
          return await adoptRoom(rooms, call, made, { name, device, homeBox, installation, invitation });
        } finally {
          prepared.free();
        }
      },
      expiresAt,
    );
  },
});
