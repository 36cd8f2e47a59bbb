import type { Transport } from '../../../../lib/nostr/transport.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import type { JoinStep } from '../../open/join-request.ts';
import type { GuardedTransport } from './guarded-transport.ts';

export type AdmissionRequestNeeds = {
  /** Whether the person still asks. */
  current(): boolean;
  show(next: JoinStep): void;
};

/** Lets one request to join out, as often as it takes and only while the person still asks. Tells how far it has come. */
export function admissionRequestTransport(
  transport: GuardedTransport,
  { current, show }: AdmissionRequestNeeds,
): Pick<Transport, 'subscribe' | 'publish' | 'close'> {
  let isClosed = false;
  let request: string | null = null;
  let underWay: Promise<unknown> | null = null;
  let wasTried = false;
  const isLive = () => !isClosed && current();
  const report = (next: JoinStep) => {
    if (isLive()) show(next);
  };

  return {
    subscribe(filters, onEvent, onStoredEnd) {
      if (!isLive()) return () => {};
      return transport.subscribe(
        filters,
        (event, source) => isLive() && onEvent(event, source),
        () => isLive() && onStoredEnd?.(),
      );
    },
    async publish(event) {
      if (!isLive() || event.kind !== KINDS.INVITATION_REQUEST) {
        throw new Error('Admission request is no longer available.');
      }
      request ??= event.id;
      if (event.id !== request) throw new Error('Another admission request is already active.');
      if (underWay) return underWay;
      if (!wasTried) report('sending');
      wasTried = true;
      underWay = transport.publishGuarded(event, isLive).finally(() => {
        underWay = null;
      });
      try {
        const outcome = await underWay;
        report('waiting');
        return outcome;
      } catch (error) {
        report('reconnecting');
        throw error;
      }
    },
    close() {
      if (isClosed) return;
      isClosed = true;
      transport.close();
    },
  };
}
