import type { ArchiveStream } from '../../../lib/chat/archive-port.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';

/** The newest events of a stream, as far back as `since`. */
export type ReseedStream = ArchiveStream & { readonly limit: number; readonly since?: Seconds };

export const nameOfStream = ({ kind, d }: ArchiveStream): string => `${kind}:${d}`;
