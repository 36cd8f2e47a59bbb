import type { DeletionAnswer } from '../../../lib/deletion/deletion-writer.ts';
import type { FileDeletionReport } from '../files/deleting/delete-files.ts';

/** What tidying up a room consists of, in this order. */
const LABELS = {
  end: 'End the room for everyone and retire its link',
  tabs: 'Leave the room in every tab of this browser',
  invitations: 'Delete the room’s group invitations, signed with its link keys',
  retirement: 'Delete the link’s retirement notice, only if no relay still holds an invitation',
  device: 'Delete this device’s chat, file announcements and roster entries for the room',
  files: 'Ask the file server to delete the files this device shared in the room',
  bookmark: 'Forget the room on your Nostr account with a signed tombstone',
  account: 'Delete your read position for the room',
  check: 'Ask the relays again and show what is left',
  local: 'Clear every key and cache for the room in this browser',
} as const;

export type StepId = keyof typeof LABELS;

export type TidyUpStep = { readonly id: StepId; readonly label: string };

/** How a step went. */
export type StepReport = TidyUpStep & {
  readonly found: number;
  readonly answers: readonly DeletionAnswer[];
  /** Relays that have to be asked again. */
  readonly unfinished: readonly string[];
  /** Why it was not done, or not to the end. */
  readonly skipped?: string | undefined;
  readonly files?: FileDeletionReport | undefined;
};

export type StepOptions = {
  /** This device has made the room's link. */
  readonly creator: boolean;
  /** The room follows the person's account. */
  readonly account: boolean;
  readonly end: boolean;
  readonly files: boolean;
};

export function tidyUpSteps({ creator, account, end, files }: StepOptions): readonly TidyUpStep[] {
  const isLeftOut: Readonly<Partial<Record<StepId, boolean>>> = {
    end: !end,
    files: !files,
    invitations: !creator,
    retirement: !creator,
    bookmark: !account,
    account: !account,
  };
  return (Object.keys(LABELS) as StepId[]).filter((id) => !isLeftOut[id]).map(stepOf);
}

export const stepOf = (id: StepId): TidyUpStep => ({ id, label: LABELS[id] });
