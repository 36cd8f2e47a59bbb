import type { Endpoints } from '../../../lib/config/endpoints.ts';
import type { QuendleDesktop } from '../../../lib/desktop-bridge.ts';
import type { Answer, DeviceFacts, ServerAddress } from './device-report.ts';

export type DeviceCheckNeeds = {
  readonly desktop: Pick<QuendleDesktop, 'platform' | 'screenAccess'> | null;
  readonly storage: () => DeviceFacts['storage'];
  /** Null when the list cannot be read. */
  readonly endpoints: () => Promise<Endpoints | null>;
  readonly reach: (server: ServerAddress, signal: AbortSignal) => Promise<boolean>;
  readonly online: () => boolean;
  readonly now: () => number;
  /** Ends waiting for an answer. */
  readonly patience: () => AbortSignal;
  readonly show: (facts: DeviceFacts) => void;
};

/** Each call checks everything anew, shows what is known at once and fills in the answers as they come. */
export function createDeviceCheck({ desktop, endpoints, reach, show, ...needs }: DeviceCheckNeeds) {
  let latest = new AbortController();

  return async function check(): Promise<void> {
    latest.abort();
    latest = new AbortController();
    const overtaken = latest.signal;
    const signal = AbortSignal.any([overtaken, needs.patience()]);

    let facts: DeviceFacts = {
      desktop: desktop && { platform: desktop.platform, answers: undefined },
      storage: needs.storage(),
      servers: [],
      online: needs.online(),
      checkedAt: null,
    };
    const learn = (news: Partial<DeviceFacts>) => {
      if (overtaken.aborted) return;
      facts = { ...facts, ...news };
      show(facts);
    };
    learn({});

    const askDesktop = async () => {
      if (desktop) learn({ desktop: { platform: desktop.platform, answers: await desktopAnswers(desktop, signal) } });
    };
    const askServers = async () => {
      const list = await endpoints();
      if (!list) return learn({ servers: null });
      const servers = addresses(list);
      const answers = new Map<ServerAddress, Answer>();
      const tell = () => learn({ servers: servers.map((server) => ({ ...server, answers: answers.get(server) })) });
      tell();
      await Promise.all(
        servers.map(async (server) => {
          answers.set(server, await reach(server, signal));
          tell();
        }),
      );
    };
    await Promise.all([askDesktop(), askServers()]);
    learn({ online: needs.online(), checkedAt: needs.now() });
  };
}

const addresses = ({ relays, fileServers }: Endpoints): readonly ServerAddress[] => [
  ...relays.map((address) => ({ kind: 'relay' as const, address })),
  ...fileServers.map((address) => ({ kind: 'files' as const, address })),
];

/** The desktop process says `unknown` to a page that it does not trust. */
async function desktopAnswers(desktop: Pick<QuendleDesktop, 'screenAccess'>, signal: AbortSignal): Promise<boolean> {
  const tooLate = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
  try {
    return (await Promise.race([desktop.screenAccess(), tooLate])) !== 'unknown';
  } catch {
    return false;
  }
}
