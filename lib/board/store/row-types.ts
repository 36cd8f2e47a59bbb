import type { BoardCounters, BoardRow } from './board-rows.ts';
import type {
  ClientRow,
  DocStateRow,
  DocUpdateRow,
  EnteredRow,
  HiRow,
  ReplayRow,
  SeenRow,
  VoidedRow,
} from './document-rows.ts';
import type { CertificateRow, EpochRow, EpochTransitionRow, RecordsRow } from './epoch-rows.ts';
import type { KeeperRekeyRow, KeeperRow, RegistryRow } from './keeper-rows.ts';
import type { Plain } from './plain.ts';
import type {
  BlockedRow,
  CursorRow,
  FutureRow,
  InboxRow,
  JudgedRow,
  ReceiveRateRow,
  WholeRow,
} from './received-rows.ts';
import type { StoreName } from './schema.ts';
import type { BatchRow, OutboxEntry, RelayRow, SignedRow, SnapshotRow } from './sent-rows.ts';

/**
 * A row for everything else that this device keeps for boards. Its readers treat it as unknown data. A sealed file lies in its `envelope`.
 */
export type DeviceRow = { readonly id: string; readonly [field: string]: Plain | Blob };

type RowTypes = {
  docUpdates: DocUpdateRow;
  docState: DocStateRow;
  device: DeviceRow;
  boards: BoardRow;
  records: RecordsRow;
  epochs: EpochRow;
  entered: EnteredRow;
  seen: SeenRow;
  clients: ClientRow;
  voided: VoidedRow;
  judged: JudgedRow;
  signed: SignedRow;
  replay: ReplayRow;
  counters: BoardCounters;
  hi: HiRow;
  certs: CertificateRow;
  cursors: CursorRow;
  relays: RelayRow;
  outbox: OutboxEntry;
  batches: BatchRow;
  inbox: InboxRow;
  future: FutureRow;
  blocked: BlockedRow;
  registry: RegistryRow;
  keeper: KeeperRow;
  receiverRates: ReceiveRateRow;
  receiverWholes: WholeRow;
  ownedSnapshots: SnapshotRow;
  keeperRekeys: KeeperRekeyRow;
  keeperSnapshots: SnapshotRow & { readonly intentId: string };
  epochTransitions: EpochTransitionRow;
};

export type Row<Store extends StoreName> = RowTypes[Store];
