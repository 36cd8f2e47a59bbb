import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';

export type SignerApprovalNeeds = {
  readonly dialogs: Pick<DialogQueue, 'confirmAction'>;
  readonly window: Pick<Window, 'open'>;
};

/** Some remote signers want the person to approve on a web page, also long after the sign-in. */
export interface SignerApproval {
  /** Asks before it opens anything: nobody may have pressed a button just now. */
  ask(url: string): void;
  /** The person wants to sign in, and is asked again after they have declined. */
  allow(): void;
}

export function createSignerApproval({ dialogs, window }: SignerApprovalNeeds): SignerApproval {
  /** A signer that is away is looked for every few minutes, each time with a new page. */
  let isSettled = false;

  return {
    async ask(url) {
      if (isSettled) return;
      isSettled = true;
      const isWanted = await dialogs.confirmAction({
        title: 'Approve in your signer?',
        message: `Your signer asks you to approve Quendle on the web page ${new URL(url).host}.`,
        confirmLabel: 'Open the page',
      });
      if (!isWanted) return;
      isSettled = false;
      window.open(url, '_blank', 'noopener,noreferrer');
    },
    allow() {
      isSettled = false;
    },
  };
}
