import { useEffect, useRef, useState } from 'preact/hooks';
import { fromBase64 } from '../../../lib/chat/base64.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';
import { avatarInitial } from '../../../lib/ui/room-avatar.tsx';
import { openSheet, type Sheet, type SheetOptions } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { type Crop, drawCrop, encodeCrop, MIDDLE } from './crop.ts';
import { openImage } from './open-image.ts';

export type LogoEditorOptions = {
  /** Of the room. */
  readonly name: string;
  /** Its logo until now. */
  readonly image: StillImage | null;
  /** The sheet closes with it. */
  readonly life: NonNullable<SheetOptions['life']>;
  /** For everybody. Null takes the logo away. Rejects with the sentence to show. */
  share(image: StillImage | null): Promise<unknown>;
};

const PREVIEW_SIZE = 256;
const TYPES = 'image/png,image/jpeg,image/webp';
const NOTE = 'Choose a PNG, JPG or still WebP, up to 8 MB and 16 megapixels. Crop it here before sharing.';
const READY = 'Adjust the crop, then share it with everyone in this room.';

const SLIDERS = [
  { part: 'zoom', label: 'Zoom', min: 1, max: 4, step: 0.05 },
  { part: 'across', label: 'Horizontal position', min: 0, max: 100, step: 1 },
  { part: 'down', label: 'Vertical position', min: 0, max: 100, step: 1 },
] as const satisfies readonly { readonly part: keyof Crop; readonly [more: string]: unknown }[];

export const openLogoEditor = (document: Document, options: LogoEditorOptions): Sheet =>
  openSheet(document, {
    id: 'logoEditor',
    label: 'logoEditorTitle',
    life: options.life,
    // a press outside would lose the crop
    closedBy: 'closerequest',
    view: (sheet) => <LogoEditor sheet={sheet} {...options} />,
  });

type EditorProps = LogoEditorOptions & { readonly sheet: Sheet };

function LogoEditor({ sheet, name, image, share }: EditorProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  /** The picture that was chosen last: an earlier one may take longer to open. */
  const latest = useRef<Blob | null>(null);
  const [picture, setPicture] = useState<ImageBitmap | null>(null);
  const [crop, setCrop] = useState(MIDDLE);
  const [status, setStatus] = useState('');
  const [isBusy, setBusy] = useState(false);

  async function choose(file: Blob): Promise<void> {
    latest.current = file;
    setPicture(null);
    setStatus('Opening image…');
    try {
      const opened = await openImage(file);
      if (latest.current !== file || !sheet.current()) return opened.close();
      setPicture(opened);
      setCrop(MIDDLE);
      setStatus(READY);
    } catch (error) {
      if (latest.current === file) setStatus(messageOf(error));
    }
  }

  async function send(doing: string, make: () => Promise<StillImage | null>): Promise<void> {
    setBusy(true);
    setStatus(doing);
    try {
      await sheet.stayOpenFor(make().then(share));
      sheet.close();
    } catch (error) {
      setStatus(messageOf(error) || 'The logo could not be shared. Try again.');
      setBusy(false);
    }
  }

  useEffect(() => {
    const bytes = image && fromBase64(image.data);
    if (bytes) void choose(new Blob([bytes.slice()], { type: image.mime }));
  }, []);
  useEffect(() => () => picture?.close(), [picture]);
  // the sheet's font and colour are not known before it is open
  useEffect(() => {
    if (!canvas.current) return;
    if (picture) drawCrop(canvas.current, picture, crop);
    else drawInitial(canvas.current, avatarInitial(name));
  });

  return (
    <SheetPage
      id="logoEditorTitle"
      title={`Logo for ${name}`}
      buttons={
        <>
          <button
            class="danger"
            type="button"
            disabled={isBusy || !image}
            onClick={() => send('Removing logo…', async () => null)}
          >
            Remove room logo
          </button>
          <button type="button" disabled={isBusy} onClick={() => sheet.close()}>
            Cancel
          </button>
          <button
            class="primary"
            type="button"
            disabled={isBusy || !picture}
            onClick={() =>
              picture && send('Sharing logo…', () => encodeCrop(sheet.dialog.ownerDocument, picture, crop))
            }
          >
            Share logo
          </button>
        </>
      }
    >
      <p class="hint">{NOTE}</p>
      <div class="field">
        <label for="logoFile">Choose image</label>
        <input
          id="logoFile"
          type="file"
          accept={TYPES}
          disabled={isBusy}
          onChange={({ currentTarget: { files } }) => files?.[0] && void choose(files[0])}
        />
      </div>
      <figure>
        <canvas ref={canvas} width={PREVIEW_SIZE} height={PREVIEW_SIZE} role="img" aria-label="Logo crop preview" />
        <figcaption class="hint">Preview</figcaption>
      </figure>
      {SLIDERS.map(({ part, label, ...range }) => (
        <div key={part} class="field">
          <label for={`logo-${part}`}>{label}</label>
          <input
            id={`logo-${part}`}
            type="range"
            {...range}
            value={crop[part]}
            disabled={isBusy || !picture}
            onInput={({ currentTarget: { valueAsNumber } }) => setCrop({ ...crop, [part]: valueAsNumber })}
          />
        </div>
      ))}
      <p class="hint" role="status">
        {status}
      </p>
    </SheetPage>
  );
}

function drawInitial(canvas: HTMLCanvasElement, initial: string): void {
  const context = canvas.getContext('2d');
  if (!context) return;
  const { color, fontFamily } = getComputedStyle(canvas);
  Object.assign(context, {
    fillStyle: color,
    font: `bold 96px ${fontFamily}`,
    textAlign: 'center',
    textBaseline: 'middle',
  });
  context.clearRect(0, 0, canvas.width, canvas.height);
  context.fillText(initial, canvas.width / 2, canvas.height / 2);
}
