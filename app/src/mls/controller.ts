import type { Owner } from '../../../lib/flow/attempt.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { MlsRoomError } from '../../../lib/mls/rooms/room-error.ts';
import type { Signer } from '../../../obrin-login/src/signer.ts';
import { neededChildText, rendezvousBunker } from '../account/rendezvous-child.ts';
import { capturedRendezvousProvisioner } from '../account/rendezvous-provisioner.ts';
import { createRendezvousWitness, isCurrentRendezvousTarget } from '../account/rendezvous-witness.ts';
import { Refusal } from './account.ts';
import type { Ceremony, RoomConsent } from './ceremonies/ceremony.ts';
import { HOLDS, refusedReason, TOLD } from './groups-texts.ts';
import type { Operation } from './link/foreground.ts';
import { createRoomCreationForeground, type RendezvousDevice } from './rendezvous.ts';
import { goesBy } from './saved-groups.ts';
import type { WindowGroups } from './window-groups.ts';

type ControllerNeeds = {
  readonly groups: WindowGroups;
  readonly signer: Signer;
  /** The page's origin: for whom is signed. */
  readonly principal: string;
  /** The dialog in which the person does these things. */
  readonly owner: Owner;
  readonly consentFor: (operation: Operation) => RoomConsent;
};

/** Does one thing at a time for somebody. Nothing goes on between them, and nothing when their dialog has closed. */
export interface MlsDevelopmentController {
  /** Fails with the sentence to show. */
  run<T>(work: (ceremony: Ceremony) => Promise<T>): Promise<T>;
}

/** Whoever has not answered by then has turned to something else. */
const LONGEST_MS = 600_000;
/** How long the extension’s answer counts. */
const PROVISION_SECONDS = 480;

export function createMlsDevelopmentController(needs: ControllerNeeds): MlsDevelopmentController {
  const { groups, signer, principal, owner, consentFor } = needs;
  const { custody, clock, children } = groups;
  const { pubkey: persona } = signer;
  const now = () => nowSeconds(clock);
  const provider = capturedRendezvousProvisioner(signer);
  const skorl = createRendezvousWitness({
    coordinator: custody.coordinator,
    vault: children,
    custody: custody.signal,
    now,
  });

  /** An extension seals to a key that the witness protects, a hardware signer to the one by which this browser asks it. */
  async function findDevice({ current }: Operation): Promise<RendezvousDevice | null> {
    if (provider) {
      const target = await skorl.publicDevice({ persona, provider, current });
      return { device: target.device, current: () => isCurrentRendezvousTarget(target, persona) };
    }
    const bunker = rendezvousBunker(signer);
    return bunker && { device: bunker.device, current: () => rendezvousBunker(signer)?.device === bunker.device };
  }
  const child = createRoomCreationForeground({ vault: children, persona, findDevice, now });

  const ceremonyOf = (operation: Operation): Ceremony => ({
    groups,
    operation,
    persona,
    signer,
    now,
    context: () => custody.vault.context(principal, persona, operation),
    consent: consentFor(operation),
    link: groups.endpoint.open(operation, persona, operation.current),
    withChild: (work) =>
      child.withCurrent(operation, work).catch((error: unknown) => {
        throw error instanceof MlsRoomError ? new Refusal(refusedReason(error.reason)) : error;
      }),
    async provision(index) {
      if (!provider) throw new Refusal(HOLDS.noSkorl);
      const before = await children.receipt(persona);
      const owner = { persona, current: operation.current };
      if (before && (await goesBy(custody.coordinator, owner, before.rendezvousPubkey))) {
        throw new Refusal(neededChildText(before.index));
      }
      return skorl.provision({ persona, provider, current: operation.current }, index, now() + PROVISION_SECONDS);
    },
  });

  return {
    async run(work) {
      const late = new AbortController();
      const stop = clock.later(() => late.abort(), LONGEST_MS);
      const signal = owner.signal ? AbortSignal.any([owner.signal, late.signal]) : late.signal;
      const current = () => owner.current() && !late.signal.aborted;
      try {
        const result = await groups.foreground.run({ current, signal }, (operation) => work(ceremonyOf(operation)));
        if (result.state === 'done') return result.value;
        throw new Refusal(result.state === 'busy' ? TOLD.busy : TOLD.interrupted);
      } finally {
        stop();
      }
    },
  };
}
