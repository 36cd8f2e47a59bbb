import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { copyLink } from '../../../../lib/ui/copy-link.ts';
import { LinkCode } from '../../../../lib/ui/link-code.tsx';
import type { DeviceAdder } from './device-adder.ts';

const COPIED = 'Link copied. Open it on your other device.';
const NOT_COPIED = 'Select the link and copy it with your keyboard or touch menu.';

/** The page on which a person brings another device of theirs into the room. */
export function OtherDevices({ devices }: { readonly devices: DeviceAdder }) {
  const add = useRef<HTMLButtonElement>(null);
  const stop = () => {
    devices.stop();
    add.current?.focus();
  };
  return (
    <>
      {devices.link ? (
        <PairingLink key={devices.link} link={devices.link} isOnThisComputer={devices.isOnThisComputer} stop={stop} />
      ) : (
        <button id="addDevice" ref={add} type="button" onClick={devices.start}>
          Add my phone or another device
        </button>
      )}
      <p class="hint" role="status">
        {devices.status || 'It joins as you for twelve hours, once you have approved it here.'}
      </p>
    </>
  );
}

type PairingLinkProps = { readonly link: string; readonly isOnThisComputer: boolean; stop(): void };

function PairingLink({ link, isOnThisComputer, stop }: PairingLinkProps) {
  const field = useRef<HTMLInputElement>(null);
  const [note, say] = useState('');
  const copy = async () => {
    if (field.current) say((await copyLink(field.current)) ? COPIED : NOT_COPIED);
  };
  // the button that brought it is gone
  useLayoutEffect(() => field.current?.focus(), []);

  return (
    <>
      <LinkCode link={link} isOnThisComputer={isOnThisComputer} />
      <div class="field">
        <label for="pairUrl">Link for your other device</label>
        <div class="with-button">
          <input id="pairUrl" ref={field} value={link} readOnly onFocus={(event) => event.currentTarget.select()} />
          <button type="button" onClick={copy}>
            Copy
          </button>
        </div>
        {note && (
          <p class="hint" role="status">
            {note}
          </p>
        )}
      </div>
      <button type="button" onClick={stop}>
        Stop adding
      </button>
    </>
  );
}
