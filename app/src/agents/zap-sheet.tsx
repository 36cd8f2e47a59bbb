import { useRef, useState } from 'preact/hooks';
import { copyField } from '../../../lib/ui/copy-field.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { shortNpub } from '../account/short-npub.ts';
import type { OpenRoom } from '../open/open-room.ts';

type Zapped = { readonly participant: string; readonly name: string | null; readonly address: string };

/** Gives what shows where an agent takes sats for whoever runs it. Null for people, and for agents that take none. */
export function zapFor(room: OpenRoom, participant: string): (() => void) | null {
  const agent = room.session.participants().find((each) => each.participant === participant);
  const { zap: address, name = null } = agent ?? {};
  return address && participant !== room.session.participant
    ? () => openZapSheet(room, { participant, name, address })
    : null;
}

const openZapSheet = (room: OpenRoom, zapped: Zapped) =>
  openSheet(room.page.window.document, {
    id: 'zapDialog',
    label: 'zapTitle',
    life: room,
    focus: '#zapWallet',
    view: ({ close }) => <Zap {...zapped} close={() => close()} />,
  });

function Zap({ participant, name, address, close }: Zapped & { close(): void }) {
  const field = useRef<HTMLInputElement>(null);
  const [status, setStatus] = useState('');
  const copy = async () => {
    if (field.current && (await copyField(field.current))) setStatus('Address copied');
  };
  const key = shortNpub(participant);
  return (
    <SheetPage
      id="zapTitle"
      title="Zap"
      close={close}
      buttons={
        <>
          <button type="button" onClick={copy}>
            Copy
          </button>
          <a
            id="zapWallet"
            class="button primary"
            href={`lightning:${address}`}
            target="_blank"
            rel="noopener noreferrer"
          >
            Open in wallet
          </a>
        </>
      }
    >
      <p dir="auto">Goes to whoever runs {name ? `${name} (${key})` : key}. Asserted by nobody.</p>
      <input ref={field} value={address} readOnly aria-label="Address" />
      <p class="hint" role="status">
        {status}
      </p>
    </SheetPage>
  );
}
