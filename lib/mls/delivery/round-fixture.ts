import { createNodeKey } from '../../../testing/box.ts';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { createMlsBox } from '../../../testing/mls-box.ts';
import { createLock } from '../custody/custody-fixture.ts';
import { Device, type World } from '../engine/engine-fixture.ts';
import type { Capability, MlsSession, PackageRoute, Step } from '../engine/types.ts';
import { repeated } from '../formats/formats-fixture.ts';
import type {
  BoxResult,
  DeliveryClient,
  DriveInput,
  DrivenRooms,
  RoomCustody,
  StepExpectation,
} from '../rooms/types.ts';
import type { VaultContext } from '../vault/record-access.ts';
import { STALE } from './group-steps.ts';
import { createMemoryDelivery } from './memory-delivery-fixture.ts';
import { createMlsDriverRound, type RoundNeeds } from './round.ts';

const REQUESTS = ['capabilities', 'deposit', 'depositSlot', 'slotStatus', 'fetch', 'ack'] as const;
type Request = (typeof REQUESTS)[number];
/** What a device hears instead of the answer. */
type Fault = (request: Request) => Exclude<BoxResult<never>, { readonly state: 'ok' }> | null;

const active = <T>(value: T) => ({ state: 'active', value }) as const;

/** Devices with one home server, whose groups go by rounds. */
export function createRounds(options: { readonly capacity?: number } = {}) {
  const clock = createFakeClock(undefined, settleQuickly);
  const box = createMlsBox(createNodeKey(repeated(7)), options);
  const world: World = {
    box,
    get now() {
      return clock.nowMs() / 1000;
    },
  };
  const lock = createLock();
  const delivery = createMemoryDelivery(box);

  class Member extends Device {
    /** The packages of the guests whom it has invited. */
    packages: PackageRoute[] = [];
    fault: Fault = () => null;
    asked: Request[] = [];
    isCurrent = true;

    override async invite(guest: Device): Promise<Capability> {
      const capability = await super.invite(guest);
      this.packages.push(capability.info.route);
      return capability;
    }

    open(change: Partial<RoundNeeds> = {}) {
      const context = { persona: this.persona } as VaultContext;
      const custody: RoomCustody = { vault: context, rendezvousKey: '', current: () => this.isCurrent };
      const [client, session] = [clientOf(this), this.stored?.id ?? ''];
      const needs = { rooms: roomsOf(this), client, custody, session, shutdown: async () => {}, lock, clock };
      return createMlsDriverRound({ ...needs, ...change });
    }

    round(change?: Partial<RoundNeeds>) {
      return this.open(change).round();
    }
  }

  function roomsOf(member: Member): DrivenRooms {
    async function reportOf<S extends Step>(
      { generation }: StepExpectation,
      take: (session: MlsSession) => Promise<S>,
    ) {
      if (member.stored?.generation !== generation) return STALE;
      const step = await member.step(take);
      return active({ ...step, session: member.stored?.id ?? '', generation: member.stored.generation });
    }
    return {
      driverState: async () =>
        active(
          await member.read(({ generation, phase, epoch, members, outbox, watchList: watch }) => {
            const own = { device: '', credentialId: '', rendezvousKey: '' };
            const binding = { ...own, homeBox: box.homeBox, installation: box.installation };
            const leaves = members.map(({ leafId }) => leafId);
            return { generation, phase, epoch, binding, members: leaves, packages: member.packages, outbox, watch };
          }),
        ),
      confirmTransport: async () => active(undefined),
      drive: (_custody, _session, expected, input) => reportOf(expected, (session) => drive(session, expected, input)),
      process: (_custody, _session, delivery) => reportOf(delivery, (session) => session.process(world.now, delivery)),
    };
  }

  function drive(session: MlsSession, { installation }: StepExpectation, input: DriveInput): Promise<Step> {
    const { now } = world;
    if (input.type === 'installation') return session.observeInstallation(installation);
    if (input.type === 'delivered') return session.outboundDelivered(input.records);
    if (input.type === 'deposit') return session.depositResult(input.receipt);
    if (input.type === 'slot') return session.slotStatus(now, input.attempt, input.status, input.receipt);
    if (input.type === 'drained') return session.mailboxDrained(now, input.mailbox);
    return session.tick(now);
  }

  /** Each request arrives, also one whose answer is another. */
  const clientOf = (member: Member): DeliveryClient =>
    new Proxy(delivery, {
      get(client, name: keyof DeliveryClient) {
        const request = REQUESTS.find((each) => each === name);
        if (!request) return client[name];
        return async (...given: never[]) => {
          member.asked.push(request);
          const answer = await (client[request] as (...given: never[]) => Promise<BoxResult<unknown>>)(...given);
          return member.fault(request) ?? answer;
        };
      },
    });

  return { clock, box, newMember: () => new Member(world) };
}
