import { serverHost } from '../../../../lib/files/blossom-address.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { formatMegabytes } from '../file-size.ts';
import { defaultFileServer, type FileDestination, fileStoragePlan, PUBLIC_FILE_SERVERS } from '../storage-plan.ts';

export type WhereFilesGo = 'public' | 'own' | 'off';

export type FileSettings = {
  readonly selected: WhereFilesGo;
  /** What is known of the public server, or null without one. */
  readonly publicServer: string | null;
  /** The address of the person's own server, or nothing. */
  readonly ownServer: string;
};

const listed = (origin: string) => PUBLIC_FILE_SERVERS.find((server) => server.origin === origin);

/** What the person chose on this device, without any room. */
export function readFileSettings(store: DeviceStore, deployerDefault: string | undefined): FileSettings {
  const plan = fileStoragePlan({ store, deployerDefault, roomUsesYarnel: false });
  const server = defaultFileServer(deployerDefault);
  return {
    selected: selectedBy(plan),
    publicServer: server && describe(server.origin),
    ownServer: plan.kind === 'server' && selectedBy(plan) === 'own' ? plan.origin : '',
  };
}

/** In a line. */
export function whereFilesGo(store: DeviceStore, deployerDefault: string | undefined): string {
  const plan = fileStoragePlan({ store, deployerDefault, roomUsesYarnel: false });
  if (plan.kind === 'off') return plan.reason === 'chosen' ? 'Nowhere' : 'Choose a server';
  if (plan.kind !== 'server' && plan.kind !== 'default') return '';
  const isPellowick = plan.kind === 'server' && plan.via === 'pellowick';
  const whose = isPellowick ? 'My Pellowick' : selectedBy(plan) === 'public' ? 'A public server' : 'My own server';
  return `${whose} · ${serverHost(plan.origin)}`;
}

function selectedBy(plan: FileDestination): WhereFilesGo {
  if (plan.kind === 'off') return plan.reason === 'chosen' ? 'off' : 'own';
  return plan.kind === 'server' && plan.via !== 'default' && !listed(plan.origin) ? 'own' : 'public';
}

function describe(origin: string): string {
  const known = listed(origin);
  const host = serverHost(origin);
  return known ? `${host}, run by ${known.operator}. Files up to ${formatMegabytes(known.maxBytes)}.` : `${host}.`;
}
