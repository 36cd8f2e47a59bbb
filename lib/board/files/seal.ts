import { openEnvelopeBlob, sealEnvelopeStream } from '../../files/envelope-blob.ts';
import { describeEnvelope, ENVELOPE_HEADER_BYTES, sealedLength } from '../../files/envelope-format.ts';
import { createPiecesSpool } from '../../files/pieces-spool.ts';
import { createWholeSpool } from '../../files/upload-spool.ts';
import { checkAttachmentReference, type SealedFile } from '../document/attachment-reference.ts';
import { PIECE_BYTES } from '../waiting-files/pieces.ts';

/** A file as servers get it, and what a card has to say of it. */
type SealedAttachment = { readonly file: SealedFile; readonly envelope: Blob };

const FORMAT = 'TVRKENC2';

/** An envelope drops dots with which a name begins, so an invisible joiner comes before that of `.gitignore`. */
const JOINER = '\u2060';

/** `onPiece` gets the beginning of a large envelope while the rest is still being sealed. */
export async function sealAttachment(
  source: File,
  signal?: AbortSignal,
  onPiece: (piece: Blob) => void = () => {},
): Promise<SealedAttachment> {
  const about = { name: source.name.startsWith('.') ? JOINER + source.name : source.name, type: source.type };
  const length = sealedLength(source.size, about.name, about.type);
  // a thread takes as long to begin as a small file takes
  const inPieces = async () => (length > PIECE_BYTES ? createPiecesSpool(length, PIECE_BYTES, onPiece) : null);
  // the envelope goes into the database right away: a file of its own before that takes twice as long
  const createSpool = async () => (await inPieces()) ?? createWholeSpool(length);
  const sealed = await sealEnvelopeStream(source, about, { createSpool, signal });
  const { envelope, sha256: hash, key, name, type, size } = sealed;
  return { file: { hash, key, name, type, size, encryptedSize: envelope.size }, envelope };
}

/** Opens an envelope that has the hash of its reference. Throws when something else was attached than the card says. */
export async function openAttachment(envelope: Blob, reference: SealedFile, signal?: AbortSignal): Promise<Blob> {
  checkAttachmentReference(reference);
  const { key, name, type, size, encryptedSize } = reference;
  if (envelope.size !== encryptedSize) throw new Error('Attachment envelope length mismatch');
  const start = new Uint8Array(await envelope.slice(0, ENVELOPE_HEADER_BYTES).arrayBuffer());
  if (describeEnvelope(start, envelope.size).format !== FORMAT) {
    throw new Error('Unsupported attachment envelope version');
  }
  const opened = await openEnvelopeBlob(envelope, key, { signal });
  if (opened.name !== name || opened.type !== type || opened.size !== size) {
    throw new Error('Attachment metadata mismatch');
  }
  return opened.source;
}
