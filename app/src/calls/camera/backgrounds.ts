/** What people can put behind themselves. Their pictures lie in `backgrounds/`, under these ids. */
export const CALL_BACKGROUNDS = [
  { id: 'slate', label: 'Slate', sea: false },
  { id: 'ember', label: 'Ember', sea: false },
  { id: 'fen', label: 'Fen', sea: false },
  { id: 'sea-lagoon', label: 'Lagoon', sea: true },
  { id: 'sea-coral', label: 'Coral garden', sea: true },
  { id: 'sea-deep', label: 'Deep blue', sea: true },
  { id: 'sea-sand', label: 'White sand', sea: true },
] as const;

export const backgroundPicture = (id: string): string => `${import.meta.env.BASE_URL}backgrounds/${id}.webp`;
