import { type ErrorCorrection, encodeQR } from 'qr';

/** The part of a code that may be dirty or hidden: about 7, 15, 25 and 30 %. */
export type QrLevel = 'L' | 'M' | 'Q' | 'H';

/** The rows of modules without the white border. True is dark. */
export type QrSymbol = readonly (readonly boolean[])[];

export class QrCapacityError extends Error {
  override readonly name = 'QrCapacityError';
}

const LEVELS: Readonly<Record<QrLevel, ErrorCorrection>> = { L: 'low', M: 'medium', Q: 'quartile', H: 'high' };

/** The smallest symbol that fits the text. Throws `QrCapacityError` when none does. */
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
