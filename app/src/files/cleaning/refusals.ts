/** The most that is cleaned at once: the cleaner holds a file whole. No result may be larger either. */
export const METADATA_CLEANING_MAX_BYTES = 64 * 1024 * 1024;

/** What the person reads when a file stays on this device. */
export const REFUSALS = {
  size: 'Metadata cleaning currently supports files up to 64 MiB. Nothing was uploaded. Export a smaller copy and try again.',
  file: 'This file could not be cleaned safely. Nothing was uploaded. Export a fresh PNG/JPEG, MP4/WebM, MP3/WAV, PDF or plain-text copy and try again.',
  document:
    'This document could not be cleaned safely. Nothing was uploaded. Export a fresh PDF or plain-text copy and try again.',
  media:
    'This audio or video could not be cleaned safely. Nothing was uploaded. Export an MP4/WebM video or MP3/WAV audio copy and try again.',
} as const;

export const refusal = (about: keyof typeof REFUSALS = 'file'): Error => new Error(REFUSALS[about]);
