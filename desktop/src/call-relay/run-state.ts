import type { RelayHostState } from '../../../lib/desktop-bridge.ts';
import { CANNOT_HOST_TEXT, type PortmapReason, type RouterMapping, type UseCounts } from './node-lines.ts';

/** The state of one run of the node program. It never has a secret. */
export type RelayRunState = {
  readonly status: RelayHostState['status'];
  readonly error?: { readonly code: string; readonly message: string };
  readonly reason?: PortmapReason;
  readonly local?: { readonly host: string; readonly port: number };
  readonly endpoint?: string;
  readonly pairing?: string;
  readonly urls?: readonly string[];
  readonly allocationPorts?: number;
  readonly counts?: UseCounts;
  readonly control?: { readonly relays: number };
  readonly mapping?: RouterMapping & { readonly restored: number };
};

/** The part of the state that the page shows. Address and pairing are left out, because they let a device use the relay. */
export function shownOf(run: RelayRunState) {
  const { status, error, reason, mapping, counts, control, urls, allocationPorts, local } = run;
  return {
    status,
    ...(error && { error }),
    ...(reason && { reason, reasonText: CANNOT_HOST_TEXT[reason] }),
    ...(mapping && { mapping }),
    ...(counts && { counts }),
    ...(control && { control }),
    ...(urls && { urls }),
    ...(allocationPorts !== undefined && { allocationPorts }),
    ...(local && { local }),
  };
}
