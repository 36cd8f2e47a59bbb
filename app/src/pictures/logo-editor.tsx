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
  /**
   * A room’s or project’s logo is for all its members, a photo of another person for this device alone, and the person’s own
   * photo for their rooms.
   */
  readonly kind: keyof typeof WORDS;
  /** The name of the room or the person. */
  readonly name: string;
  /** What they had until now. */
  readonly image: StillImage | null;
  /** The sheet closes with it. */
  readonly life: NonNullable<SheetOptions['life']>;
  /** Null takes the picture away. Rejects with the sentence to show. */
  save(image: StillImage | null): Promise<unknown>;
};

const PREVIEW_SIZE = 256;
const TYPES = 'image/png,image/jpeg,image/webp';
const NOTE = 'Choose a PNG, JPG or still WebP, up to 8 MB and 16 megapixels.';

const WORDS = {
  logo: {
    title: 'Logo',
    note: 'Crop it here before sharing.',
    ready: 'Adjust the crop, then share it with everyone in this room.',
    save: 'Share logo',
    saving: 'Sharing logo…',
    remove: 'Remove room logo',
    failed: 'The logo could not be shared. Try again.',
  },
  projectLogo: {
    title: 'Logo',
    note: 'Crop it here before sharing.',
    ready: 'Adjust the crop, then share it with everyone in this project.',
    save: 'Share logo',
    saving: 'Sharing logo…',
    remove: 'Remove project logo',
    failed: 'The logo could not be shared. Try again.',
  },
  photo: {
    title: 'Photo',
    note: 'This photo stays on this device.',
    ready: 'Adjust the crop, then save it on this device.',
    save: 'Save photo',
    saving: 'Saving photo…',
    remove: 'Remove photo',
    failed: 'The photo could not be saved. Try again.',
  },
  ownPhoto: {
    title: 'Photo',
    note: 'This device keeps the crop for rooms you join with this account.',
    ready: 'Adjust the crop, then share it with everyone in this room.',
    save: 'Share photo',
    saving: 'Sharing photo…',
    remove: 'Remove photo',
    failed: 'The photo could not be shared. Try again.',
  },
} as const;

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

function LogoEditor({ sheet, kind, name, image, save }: EditorProps) {
  const words = WORDS[kind];
  const thing = words.title.toLowerCase();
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
      setStatus(words.ready);
    } catch (error) {
      if (latest.current === file) setStatus(messageOf(error));
    }
  }

  async function finish(doing: string, make: () => Promise<StillImage | null>): Promise<void> {
    setBusy(true);
    setStatus(doing);
    try {
      await sheet.stayOpenFor(make().then(save));
      sheet.close();
    } catch (error) {
      setStatus(messageOf(error) || words.failed);
      setBusy(false);
    }
  }

  async function encode(picture: ImageBitmap): Promise<StillImage> {
    const image = await encodeCrop(sheet.dialog.ownerDocument, picture, crop);
    if (!image) throw new Error(`This crop could not fit the ${thing} limit. Choose a simpler image.`);
    return image;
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
      title={`${words.title} for ${name}`}
      buttons={
        <>
          <button
            class="danger"
            type="button"
            disabled={isBusy || !image}
            onClick={() => finish(`Removing ${thing}…`, async () => null)}
          >
            {words.remove}
          </button>
          <button type="button" disabled={isBusy} onClick={() => sheet.close()}>
            Cancel
          </button>
          <button
            class="primary"
            type="button"
            disabled={isBusy || !picture}
            onClick={() => picture && finish(words.saving, () => encode(picture))}
          >
            {words.save}
          </button>
        </>
      }
    >
      <p class="hint">
        {NOTE} {words.note}
      </p>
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
        <canvas
          ref={canvas}
          width={PREVIEW_SIZE}
          height={PREVIEW_SIZE}
          role="img"
          aria-label={`${words.title} crop preview`}
        />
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
