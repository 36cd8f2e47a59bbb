import { npubEncode } from 'nostr-tools/nip19';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { messageOf } from '../../../lib/message-of.ts';
import { formatFullTime } from '../../../lib/ui/dates.ts';
import { LinkCode } from '../../../lib/ui/link-code.tsx';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { CHECK_RECORDS, CHECKS, type Scope, TIER } from './scopes.ts';
import type { PairingEnd, SignerContacts } from './signer-contacts.ts';
import type { SignerContact, SignerContactsView } from './view.ts';

export type ContactsSheetNeeds = {
  /** Null where the account's signer cannot share any. */
  readonly contacts: SignerContacts | null;
  readonly account: string | null;
  /** The first of the person's own relays that answers, or null. */
  findRelay(signal: AbortSignal): Promise<string | null>;
  /** Opens what the two write to each other. */
  message(contact: SignerContact): void;
};

/** Links the account with the contacts of its signer application, and shows them. */
export function openContactsSheet(document: Document, needs: ContactsSheetNeeds): void {
  openSheet(document, {
    id: 'signerContacts',
    label: 'signerContactsTitle',
    view(sheet) {
      const { contacts } = needs;
      if (contacts) sheet.onClose(contacts.onChange(sheet.redraw));
      return () => (
        <SheetPage id="signerContactsTitle" title="Obrin contacts" close={sheet.close}>
          {contacts ? <Linked {...needs} contacts={contacts} sheet={sheet} /> : <p>{NO_SIGNER}</p>}
        </SheetPage>
      );
    },
  });
}

const NO_SIGNER =
  'Connect a Nostr signer with encryption support to link your Obrin contacts. This browser also needs support for coordinating tabs.';
const NO_RELAY = 'None of your relays answered, so Obrin could not reply. Check relay settings and try again.';
const ENDS: Readonly<Record<PairingEnd, string>> = {
  paired: '',
  notConfirmed: 'Nothing was linked. Start a new pairing to get a new code.',
  noApproval: 'No approval arrived. You can start a new pairing.',
};

/** How it stands with the shared copy. */
export function contactsStatus({ status, contacts, isTruncated, issuedAt }: SignerContactsView): string {
  const count = contacts.length;
  const keys = `${count} shared key${count === 1 ? '' : 's'} available`;
  const on = issuedAt === null ? '' : ` on ${formatFullTime(issuedAt)}`;
  return {
    ready: `${keys}${isTruncated ? ' (the granted copy is incomplete)' : ''}.`,
    stale: `Obrin last shared this copy${on}, so names may be out of date. Tiers and checks are hidden until it shares a new one: open Obrin and unlock your contacts. Known blocks remain.`,
    lapsed:
      'Obrin has not shared a new copy for over a month, so its names are hidden. Open Obrin and unlock your contacts to refresh it. Known blocks remain.',
    revoked: 'This contact grant was revoked. Its contacts are hidden; known blocks remain.',
    unavailable: 'The contact cache needs attention. No contact names or tiers are being used.',
    waiting: 'Waiting for the first granted copy.',
    disconnected: 'Link Obrin to read only the contacts and fields you approve.',
  }[status];
}

type Step =
  | { readonly at: 'idle' }
  | { readonly at: 'searching' }
  | { readonly at: 'link'; readonly uri: string; cancel(): void }
  | { readonly at: 'code'; readonly code: string; answer(isRight: boolean): void };

type LinkedProps = ContactsSheetNeeds & { readonly contacts: SignerContacts; readonly sheet: Sheet };

function Linked({ contacts, account, findRelay, message, sheet }: LinkedProps) {
  const [step, setStep] = useState<Step>({ at: 'idle' });
  const [note, say] = useState('');
  const [tiers, setTiers] = useState(false);
  const [checks, setChecks] = useState(false);
  const { view } = contacts;
  const place = useRef<HTMLParagraphElement>(null);
  // with each step go the buttons of the one before, and the focus with them
  useLayoutEffect(() => {
    const { activeElement, body } = place.current?.ownerDocument ?? {};
    if (step.at !== 'idle' && activeElement === body) place.current?.focus();
  }, [step.at]);

  async function link(): Promise<void> {
    const ended = new AbortController();
    sheet.onClose(() => ended.abort());
    setStep({ at: 'searching' });
    say('Looking for a relay that answers.');
    let end = '';
    try {
      const relay = await findRelay(ended.signal);
      if (!relay) throw new Error(NO_RELAY);
      const optional: readonly Scope[] = [...(tiers ? [TIER] : []), ...(checks ? [CHECKS, CHECK_RECORDS] : [])];
      const pairing = contacts.pair(relay, optional);
      sheet.onClose(pairing.cancel);
      let isCancelled = false;
      const cancel = () => {
        isCancelled = true;
        pairing.cancel();
      };
      setStep({ at: 'link', uri: pairing.uri, cancel });
      say('Scan this with Obrin and review the requested access.');
      const result = await pairing.wait(
        (code) =>
          new Promise((answer) => {
            setStep({ at: 'code', code, answer });
            say('Obrin approved a request. Check it was yours.');
            sheet.onClose(() => answer(false));
          }),
      );
      end = isCancelled ? 'Pairing cancelled.' : ENDS[result];
    } catch (error) {
      end = messageOf(error) || 'Pairing failed.';
    }
    setStep({ at: 'idle' });
    say(end);
  }

  return (
    <>
      <p ref={place} role="status" aria-labelledby="signerContactsTitle" tabIndex={-1}>
        {note || contactsStatus(view)}
      </p>
      {step.at === 'idle' && (
        <>
          <Tick label="Request Kin, Kith and Ken tiers" isOn={tiers} set={setTiers} />
          <Tick label="Request check status, methods and dates" isOn={checks} set={setChecks} />
          <div class="buttons">
            <button class="primary" type="button" onClick={() => void link()}>
              Link Obrin contacts
            </button>
            {view.status !== 'disconnected' && (
              <button type="button" onClick={contacts.refresh}>
                Refresh contacts
              </button>
            )}
          </div>
        </>
      )}
      {step.at === 'link' && (
        <>
          <LinkCode link={step.uri} note={null} />
          <div class="field">
            <label for="pairingLink">Pairing link</label>
            <input id="pairingLink" value={step.uri} readOnly onFocus={(event) => event.currentTarget.select()} />
          </div>
          <button type="button" onClick={step.cancel}>
            Cancel pairing
          </button>
        </>
      )}
      {step.at === 'code' && (
        <>
          <p>Type this code into Obrin. Carry on only if Obrin says it matches.</p>
          <output class="pairing-code">{`${step.code.slice(0, 3)} ${step.code.slice(3)}`}</output>
          <div class="buttons">
            <button type="button" onClick={() => step.answer(false)}>
              It does not match
            </button>
            <button class="primary" type="button" onClick={() => step.answer(true)}>
              Obrin says it matches
            </button>
          </div>
        </>
      )}
      <ContactList
        contacts={view.contacts.filter(({ pubkey }) => pubkey !== account)}
        message={(contact) => {
          sheet.close({ returnFocus: false });
          message(contact);
        }}
      />
    </>
  );
}

type TickProps = { readonly label: string; readonly isOn: boolean; set(isOn: boolean): void };

const Tick = ({ label, isOn, set }: TickProps) => (
  <label class="check">
    <input type="checkbox" checked={isOn} onChange={(event) => set(event.currentTarget.checked)} />
    {label}
  </label>
);

type ContactListProps = { readonly contacts: readonly SignerContact[]; message(contact: SignerContact): void };

function ContactList({ contacts, message }: ContactListProps) {
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState('');
  const named = contacts.map((contact) => ({ contact, npub: npubEncode(contact.pubkey) }));
  const found = named.filter(({ contact, npub }) => `${contact.name ?? ''} ${npub}`.toLowerCase().includes(query));
  const hasNamesake = (name: string | null) =>
    name !== null && contacts.filter((each) => each.name === name).length > 1;
  if (contacts.length === 0) return <p class="hint">Link your Obrin contacts to find someone to message.</p>;
  return (
    <>
      <div class="field">
        <label for="contactQuery">Find a contact</label>
        <input
          id="contactQuery"
          ref={field}
          type="search"
          placeholder="Name or public identity"
          onInput={(event) => setQuery(event.currentTarget.value.trim().toLowerCase())}
        />
      </div>
      {found.length === 0 && <p class="hint">No matching contacts.</p>}
      <ul class="rows">
        {found.map(({ contact, npub }) => {
          const short = `${npub.slice(0, 12)}…`;
          const label = contact.name ? contact.name + (hasNamesake(contact.name) ? ` · ${short}` : '') : short;
          return (
            <li key={contact.pubkey} class="row" title={npub}>
              <span class="row-title" dir="auto">
                {label}
                {contact.tier && contact.tier !== 'none' && ` · ${contact.tier}`}
              </span>
              <button type="button" aria-label={`Message ${label}`} onClick={() => message(contact)}>
                Message
              </button>
            </li>
          );
        })}
      </ul>
    </>
  );
}
