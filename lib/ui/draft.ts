type TextField = HTMLInputElement | HTMLTextAreaElement;

const drawn = new WeakMap<TextField, string>();

/**
 * A `ref` for a text field. It writes the model's text unless the person has changed the field since the last drawing. A bound
 * `value` would overwrite typed text with every redraw.
 */
export const draft = (text: string) => (field: TextField | null) => {
  if (!field) return;
  const untouched = field.value === (drawn.get(field) ?? '');
  // Writing the same text again could move the selection.
  if (untouched && field.value !== text) field.value = text;
  drawn.set(field, text);
};
