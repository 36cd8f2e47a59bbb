import { isHexKey } from '../../check.ts';
import { toBase64, toHex, wipe } from '../../crypto/bytes.ts';
import { Ended, pending } from '../custody/witnessed-coordinator.ts';
import type { Capability, InspectedInvitation, KeyAgreementRequest } from '../engine/types.ts';
import { adminInvitationContextDigest } from '../formats/invitation-context.ts';
import { encodePackageRegistration } from '../formats/package-registration.ts';
import type { AskConsent } from '../vault/consent.ts';
import { addCapability } from './add-members.ts';
import { adoptRoom } from './adopt-room.ts';
import { isRoomName } from './fields.ts';
import { granted, type RoomCall, type RoomCalls, withValue } from './room-calls.ts';
import { MlsRoomError, mustHold } from './room-error.ts';
import { findMlsRoom } from './room-list.ts';
import { type MlsRoomRecord, withIssued } from './room-record.ts';
import { readWitnessed } from './session-table.ts';
import type { AskInvitation } from './sign-invitation.ts';
import type { DriverOutcome, RoomCustody, StepReport } from './types.ts';

/*
 * A guest is let into a private group:
 *
 *   invitations.ts                 the admin's device issues an invitation for one device of the guest
 *   sign-invitation.ts             asks the admin, and signs it; the admin hands it over by a private way
 *   ../engine/invitation.ts        the guest's device checks it, and answers with the keys for its place in the group
 *   adopt-room.ts                  stores the guest's session, which waits for its Welcome; the answer goes back by the same way
 *   invitations.ts                 the admin's device records the answer, and writes a request for the home server
 *   app/src/mls/ceremonies/register-package.ts
 *                                  the keeper of the home server has it keep the guest's Welcome, and gives back its receipt
 *   add-members.ts                 the admin's device checks the receipt, and proposes to add the guest's device
 *   ../delivery/pass.ts            a round brings the proposal to the home server, and the Welcome once the proposal holds
 *   ../engine/welcome.ts           the guest's next round finds the Welcome, and opens it: the guest is in
 */

/** The guest of an invitation: one device of one person. */
export type InvitationTarget = {
  readonly persona: string;
  readonly device: string;
  readonly rendezvous: string;
  readonly leafHome: string;
  readonly expiresAt: number;
};

/** An invitation for the admin to hand over by a private way. */
export type ExportedInvitation = {
  readonly session: string;
  readonly invitationId: string;
  readonly authorization: Uint8Array;
  readonly expiresAt: number;
};

export type InvitationOffer = {
  readonly authorization: Uint8Array;
  /** The inviter as the person knows them from elsewhere: an invitation can name any person. */
  readonly expectedInviterPersona: string;
  readonly homeBox: string;
  readonly name: string;
};

/** The answer for the guest to hand back by the same way. */
export type InvitationResponse = {
  readonly session: string;
  readonly response: Uint8Array;
  readonly expiresAt: number;
};

/** Gives the secret of 32 bytes that the present rendezvous key has in common with another. The caller wipes it. */
export type AgreeOnKey = (request: KeyAgreementRequest) => Promise<Uint8Array>;

/** What the inviter does with an answer, in this order. */
export type ResponseAction =
  { readonly type: 'record' | 'registration-request' } | { readonly type: 'add'; readonly receipt: Uint8Array };

export type ResponseReport =
  | ({ readonly type: 'record' | 'add' } & StepReport)
  /** The request that the keeper of the home server gets. */
  | { readonly type: 'registration-request'; readonly registrationRequest: Uint8Array; readonly expiresAt: number };

export interface RoomInvitations {
  issueAdminInvitation(
    custody: RoomCustody,
    session: string,
    target: InvitationTarget,
    approve: AskInvitation,
  ): Promise<DriverOutcome<ExportedInvitation>>;
  /** The last one, unless another is named. */
  exportAdminInvitation(
    custody: RoomCustody,
    session: string,
    invitationId?: string,
  ): Promise<DriverOutcome<ExportedInvitation>>;
  /** Accepts an invitation. The same one again gives the same answer. */
  acceptAdminInvitation(
    custody: RoomCustody,
    offer: InvitationOffer,
    agree: AgreeOnKey,
    approve: AskConsent,
  ): Promise<DriverOutcome<InvitationResponse>>;
  adminInvitationResponse(custody: RoomCustody, session: string): Promise<DriverOutcome<InvitationResponse>>;
  adminInvitationResponseAction(
    custody: RoomCustody,
    session: string,
    authorization: Uint8Array,
    response: Uint8Array,
    agree: AgreeOnKey,
    action: ResponseAction,
  ): Promise<DriverOutcome<ResponseReport>>;
}

export function createRoomInvitations(rooms: RoomCalls): RoomInvitations {
  const { now } = rooms;

  const exported = (call: RoomCall, session: string, wanted?: string) =>
    rooms.look(call, session, async (room): Promise<ExportedInvitation> => {
      const issued = room.record.invitation?.issued ?? [];
      const invitationId = wanted ?? issued.at(-1) ?? '';
      const authorization = issued.includes(invitationId) ? room.session.issuedInvitation(invitationId) : null;
      if (!authorization) throw new MlsRoomError('invitation-absent');
      const { expiresAt } = (await rooms.engine()).inspectAdminInvitation(now(), authorization).context;
      return { session, invitationId, authorization, expiresAt };
    });

  const responseOf = (call: RoomCall, session: string) =>
    rooms.look(call, session, (room): InvitationResponse => {
      const { join, invitation } = room.record;
      if (!join || !invitation?.context) throw new MlsRoomError('wrong-profile');
      return { session, response: room.session.invitationResponse(), expiresAt: join.expiresAt };
    });

  /** The group that this person has joined by an invitation. */
  async function adoptedBy(call: RoomCall, context: string): Promise<string | null> {
    const found = await readWitnessed(rooms.coordinator, call, (view) => findMlsRoom(view, isOf(context)));
    if (found.state === 'active') return found.value?.session ?? null;
    throw new Ended(found);
  }

  async function join(
    call: RoomCall,
    { authorization, expectedInviterPersona, homeBox, name }: InvitationOffer,
    { context }: InspectedInvitation,
    digest: string,
    agree: AgreeOnKey,
    approve: AskConsent,
  ): Promise<DriverOutcome<StepReport>> {
    const { device, credential } = await rooms.device(call);
    mustHold(device.device === context.joinerDevice, 'wrong-invitation-device');
    const platform = { device: device.device, rendezvousKey: call.custody.rendezvousKey };
    const { inviterRz: adderRz, groupHome: introductionBox, groupId, groupInstallation, adminSetCommitment } = context;
    const expiresAt = Math.min(context.expiresAt, device.credentialExpiresAt);
    const terms = { credential, device: device.device, homeBox, expiresAt };
    const engine = await rooms.engine();
    const prepared = await engine.prepareAdminInvitationCapability(
      platform,
      now(),
      terms,
      authorization,
      expectedInviterPersona,
    );
    try {
      const signature = await rooms.signLeaf(call, prepared.signRequest, approve);
      const made = await withSecret(agree, prepared.ecdhRequest, (secret) => prepared.complete(signature, secret));
      return await adoptRoom(
        rooms,
        call,
        made,
        {
          name,
          device,
          homeBox,
          installation: null,
          invitation: { groupId, groupInstallation, adminSetCommitment, context: digest },
          join: { operation: digest, adderRz, introductionBox, counter: '0', expiresAt: context.expiresAt },
        },
        async (turn) => {
          mustHold(!(await findMlsRoom(turn, isOf(digest))), 'invitation-already-adopted');
        },
      );
    } finally {
      prepared.free();
    }
  }

  return {
    issueAdminInvitation: (custody, id, { persona, device, rendezvous, leafHome, expiresAt }, approve) =>
      rooms.call(
        custody,
        async (call) => {
          mustHold([persona, device, rendezvous, leafHome].every(isHexKey), 'malformed');
          const guest = { persona, device, rendezvous, leafHome, expiresAt };
          const prepared = await rooms.look(call, id, ({ session }) => ({
            generation: session.generation,
            request: session.prepareAdminInvitation(now(), custody.rendezvousKey, guest),
          }));
          if (prepared.state !== 'active') return prepared;

          const { generation, request } = prepared.value;
          const { operation, body, digest } = request;
          const method = 'signAdminInvitationV2/1';
          const asked = { v: 1, method, session: id, operation, body: toBase64(body), digest } as const;
          const signing = { ...asked, expires_at: request.expiresAt };
          const { signAdminInvitationV2, checkAdminInvitationReply } = rooms.invitationSigning;
          const reply = granted(await signAdminInvitationV2(custody.vault, signing, approve));

          const { invitationId } = request.context;
          const issued = await rooms.step(call, id, {
            async take({ session }, view) {
              // another window went on while the person was asked
              if (session.generation !== generation) throw pending('stale');
              const { signature } = granted(await checkAdminInvitationReply(view, custody.vault, signing, reply));
              return session.completeAdminInvitation(now(), request, signature);
            },
            keep: (record, session) =>
              withIssued(record, invitationId, (each) => session.issuedInvitation(each) !== null),
          });
          return issued.state === 'active' ? exported(call, id, invitationId) : issued;
        },
        expiresAt,
      ),

    exportAdminInvitation: (custody, id, invitationId) =>
      rooms.call(custody, (call) => exported(call, id, invitationId)),

    acceptAdminInvitation: (custody, offer, agree, approve) =>
      rooms.call(custody, async (call) => {
        const { authorization, expectedInviterPersona, homeBox, name } = offer;
        mustHold([expectedInviterPersona, homeBox].every(isHexKey) && isRoomName(name), 'malformed');
        const inspected = (await rooms.engine()).inspectAdminInvitation(now(), authorization);
        const { context, contextBytes } = inspected;
        const isForUs =
          context.inviterPersona === expectedInviterPersona &&
          context.joinerPersona === call.persona &&
          context.joinerRz === custody.rendezvousKey &&
          context.joinerHome === homeBox &&
          context.groupHome === homeBox;
        mustHold(isForUs, 'wrong-invitation-context');

        const digest = toHex(adminInvitationContextDigest(contextBytes));
        const known = await adoptedBy(call, digest);
        if (known) return responseOf(call, known);
        const joined = await join(call, offer, inspected, digest, agree, approve);
        return joined.state === 'active' ? responseOf(call, joined.value.session) : joined;
      }),

    adminInvitationResponse: (custody, id) => rooms.call(custody, (call) => responseOf(call, id)),

    adminInvitationResponseAction: (custody, id, authorization, response, agree, action) =>
      rooms.call(custody, async (call): Promise<DriverOutcome<ResponseReport>> => {
        const engine = await rooms.engine();
        const { context } = engine.inspectAdminInvitation(now(), authorization);
        const isOwn = context.inviterPersona === call.persona && context.inviterRz === custody.rendezvousKey;
        mustHold(isOwn, 'wrong-invitation-context');

        const platform = { device: (await rooms.device(call)).device.device, rendezvousKey: custody.rendezvousKey };
        const introduction = engine.prepareAdminInvitationIntroduction(platform, now(), authorization);
        const capability = await withSecret(agree, introduction.ecdhRequest, (secret) =>
          introduction.openCapability(secret, response),
        );

        const recorded = await rooms.step(call, id, {
          async take({ session, record }) {
            mustHold(record.invitation?.groupId === context.groupId, 'wrong-profile');
            const step = await session.recordInvitationResponse(now(), context.invitationId, response);
            mustHold(action.type === 'record' || step.snapshot === null, 'response-must-be-recorded-first');
            return step;
          },
        });
        if (recorded.state !== 'active') return recorded;
        if (action.type === 'record') {
          return withValue(recorded, ({ step: _, ...report }) => ({ type: 'record', ...report }));
        }
        if (action.type === 'add') {
          const added = await addCapability(rooms, call, id, capability, action.receipt);
          return withValue(added, (report) => ({ type: 'add', ...report }));
        }
        const isOneHome = [context.groupHome, capability.info.route.homeBox].every(
          (home) => home === context.joinerHome,
        );
        mustHold(isOneHome, 'different-home-demo-held');
        const registrationRequest = registrationOf(capability, context.groupInstallation);
        return {
          state: 'active',
          value: { type: 'registration-request', registrationRequest, expiresAt: context.expiresAt },
        };
      }),
  };
}

const isOf =
  (context: string) =>
  ({ invitation }: MlsRoomRecord): boolean =>
    invitation?.context === context;

async function withSecret<T>(
  agree: AgreeOnKey,
  request: KeyAgreementRequest,
  use: (secret: Uint8Array) => Promise<T>,
): Promise<T> {
  const secret = await agree(request);
  try {
    return await use(secret);
  } finally {
    wipe(secret);
  }
}

function registrationOf({ info: { route } }: Capability, installation: string): Uint8Array {
  const { homeBox: node, packageId, welcomeMailbox, expiresAt } = route;
  return encodePackageRegistration({ node, installation, packageId, welcomeMailbox, expiresAt });
}
