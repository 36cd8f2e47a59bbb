import { type ErrorCorrection, encodeQR } from 'qr';

/** How much of a code may be dirty or hidden: about 7, 15, 25 and 30 %. */
export type QrLevel = 'L' | 'M' | 'Q' | 'H';

/** The rows of modules, true where dark, without the quiet zone around them. */
export type QrSymbol = readonly (readonly boolean[])[];

export class QrCapacityError extends Error {
  override readonly name = 'QrCapacityError';
}

const LEVELS: Readonly<Record<QrLevel, ErrorCorrection>> = { L: 'low', M: 'medium', Q: 'quartile', H: 'high' };

/** The smallest symbol that holds the text. Fails with `QrCapacityError` when none does. */
export function encodeQr(text: string, level: QrLevel): QrSymbol {
  try {
    // The package draws no symbol without a border.
    const framed = encodeQR(text, 'raw', { ecc: LEVELS[level], border: 1 });
    return framed.slice(1, -1).map((row) => row.slice(1, -1));
  } catch (error) {
    if ((error as Error).message !== 'Capacity overflow') throw error;
    throw new QrCapacityError('The text is too long for a QR code.');
  }
}
