import { serverHost } from '../../../../lib/files/blossom-address.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { formatMegabytes } from '../file-size.ts';
import {
  defaultFileServer,
  type FileDestination,
  fileStoragePlan,
  isOwnServer,
  PUBLIC_FILE_SERVERS,
} from '../storage-plan.ts';

export type WhereFilesGo = 'public' | 'own' | 'off';

export type FileSettings = {
  readonly selected: WhereFilesGo;
  /** What is known of the public server, or null without one. */
  readonly publicServer: string | null;
  /** The address of the person's own server, or nothing. */
  readonly ownServer: string;
};

/** What the person chose on this device, without any room. */
export function readFileSettings(store: DeviceStore, deployerDefault: string | undefined): FileSettings {
  const plan = fileStoragePlan({ store, deployerDefault, roomUsesYarnel: false });
  const selected = selectedBy(plan);
  // the person may have gone on to another one of the list
  const server = plan.kind === 'server' && selected === 'public' ? plan : defaultFileServer(deployerDefault);
  return {
    selected,
    publicServer: server && describe(server.origin),
    ownServer: plan.kind === 'server' && selected === 'own' ? plan.origin : '',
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
  return isOwnServer(plan) ? 'own' : 'public';
}

function describe(origin: string): string {
  const { maxBytes } = PUBLIC_FILE_SERVERS.find((server) => server.origin === origin) ?? {};
  const host = serverHost(origin);
  return maxBytes === undefined ? `${host}.` : `${host}. Files up to ${formatMegabytes(maxBytes)}.`;
}
