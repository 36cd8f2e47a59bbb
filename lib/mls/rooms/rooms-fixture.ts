import { createNodeKey } from '../../../testing/box.ts';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { createMlsBox } from '../../../testing/mls-box.ts';
import { fromUtf8, randomBytes, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import { createLife } from '../../flow/life.ts';
import { localIdentity } from '../../room/credentials/local-identity.ts';
import { createMemoryStore } from '../../storage/memory-store.ts';
import { createRevisionSignal } from '../../storage/rendezvous-vault.ts';
import { createLock, enrolledPersona } from '../custody/custody-fixture.ts';
import type { PersonaStore } from '../custody/persona-store.ts';
import { createMemoryDelivery } from '../delivery/memory-delivery-fixture.ts';
import { createMlsDriverRound } from '../delivery/round.ts';
import * as engine from '../engine/engine.ts';
import { hasCompromisedDevice, lostDeviceRefusal } from '../revocation/compromised.ts';
import { createCoordinatedVault } from '../vault/vault.ts';
import { createMlsRoomDriver } from './driver.ts';
import type { AgreeOnKey } from './invitations.ts';
import { createInvitationSigning } from './sign-invitation.ts';
import type { DriverOutcome } from './types.ts';

const DAY = 86_400;

export const approve = async () => 'approve' as const;

/** What an outcome gives, or how else it ended. */
export function activeValue<T>(outcome: DriverOutcome<T>): T {
  if (outcome.state === 'active') return outcome.value;
  throw new Error(JSON.stringify(outcome));
}

export const refused = (reason: string) => ({ state: 'refused', reason });

/** People with one browser each and one home server, whose groups go by the driver and its rounds. */
export function createWorld() {
  const clock = createFakeClock(undefined, settleQuickly);
  const node = createNodeKey(randomBytes(32));
  const box = createMlsBox(node);
  const { homeBox, installation } = box;
  const lock = createLock();
  const now = () => Math.floor(clock.nowMs() / 1000);

  const client = createMemoryDelivery(box);

  async function newPerson(around?: (store: PersonaStore) => PersonaStore) {
    const secretKey = newSecretKey();
    const persona = publicKeyOf(secretKey);
    const identity = localIdentity(secretKey);
    const rendezvousKey = publicKeyOf(newSecretKey());
    const { witness, enrolment, start } = await enrolledPersona(`rooms-${persona}`, persona);
    witness.enrol(enrolment);
    const signal = createRevisionSignal(createMemoryStore(), 'revision');
    const storage = createMemoryStore();
    const line = { isThere: true };

    function openWindow() {
      const way = (deliver: () => ReturnType<typeof witness.answer>) =>
        line.isThere ? deliver() : { status: 503, body: new Uint8Array() };
      const { coordinator } = start(way, around);
      const vault = createCoordinatedVault({ coordinator, signal, now });
      const invitationSigning = createInvitationSigning({ coordinator, signal, now });
      const loaded = async () => engine;
      const driver = createMlsRoomDriver({
        coordinator,
        vault,
        invitationSigning,
        engine: loaded,
        hasCompromisedDevice,
        lostDeviceRefusal,
        lock,
        storage,
        now,
      });
      const life = createLife();
      return {
        coordinator,
        vault,
        invitationSigning,
        driver,
        custody: () => ({
          vault: vault.context('https://quendle.example', persona, life),
          rendezvousKey,
          current: () => life.current(),
        }),
      };
    }

    const first = openWindow();
    const { vault, driver, custody } = first;
    const enrolled = await vault.enrol(custody().vault, identity);
    if (!enrolled.ok) throw new Error(enrolled.refusal);
    const { device } = enrolled.value;

    /** Two people find the same secret, each from their own key and the other's. */
    const agree: AgreeOnKey = async ({ peer }) => sha256([rendezvousKey, peer].sort().join());

    const person = {
      ...first,
      persona,
      device,
      rendezvousKey,
      identity,
      storage,
      line,
      openWindow,
      agree,
      /** The session of the only group. */
      session: '',

      async create() {
        const options = { name: 'Garden', homeBox, installation, expiresAt: now() + 7 * DAY };
        person.session = activeValue(await driver.create(custody(), options, approve)).session;
      },
      view: async () => activeValue(await driver.read(custody(), person.session)),
      /** What others have said, in the order in which it came. */
      heard: async () =>
        (await person.view()).history.flatMap(({ direction, body }) =>
          direction === 'received' ? [fromUtf8(body)] : [],
        ),
      leafId: async () => (await person.view()).members.find(({ own }) => own)?.leafId ?? '',
      say: (text: string, id = toHex(randomBytes(32))) => driver.send(custody(), person.session, id, utf8(text)),
      round: () =>
        createMlsDriverRound({
          rooms: driver,
          client,
          custody: custody(),
          session: person.session,
          shutdown: async () => {},
          lock,
          clock,
        }).round(),
    };
    return person;
  }

  type Person = Awaited<ReturnType<typeof newPerson>>;

  /** The way of an invitation, up to the answer that the inviter has recorded. */
  async function invite(inviter: Person, guest: Person) {
    const { driver, session } = inviter;
    const target = {
      persona: guest.persona,
      device: guest.device,
      rendezvous: guest.rendezvousKey,
      leafHome: homeBox,
      expiresAt: now() + 6 * DAY,
    };
    const issued = activeValue(await driver.issueAdminInvitation(inviter.custody(), session, target, approve));
    const { authorization } = issued;
    const offer = { authorization, expectedInviterPersona: inviter.persona, homeBox, name: 'Garden' };
    const accepted = activeValue(
      await guest.driver.acceptAdminInvitation(guest.custody(), offer, guest.agree, approve),
    );
    guest.session = accepted.session;
    const answer = [authorization, accepted.response, inviter.agree] as const;
    activeValue(await driver.adminInvitationResponseAction(inviter.custody(), session, ...answer, { type: 'record' }));
    return { offer, answer, accepted };
  }

  /** All of it, but for the rounds. */
  async function add(inviter: Person, guest: Person) {
    const { answer } = await invite(inviter, guest);
    const act = inviter.driver.adminInvitationResponseAction;
    const asked = activeValue(
      await act(inviter.custody(), inviter.session, ...answer, { type: 'registration-request' }),
    );
    if (asked.type !== 'registration-request') throw new Error(asked.type);
    const receipt = box.registerPackage(asked.registrationRequest);
    return act(inviter.custody(), inviter.session, ...answer, { type: 'add', receipt });
  }

  return { clock, now, node, box, client, newPerson, invite, add };
}
