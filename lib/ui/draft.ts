type TextField = HTMLInputElement | HTMLTextAreaElement;

const drawn = new WeakMap<TextField, string>();

/**
 * A `ref` for a text field. It writes the model's text unless the person has changed the field since the last drawing:
 * a bound `value` would overwrite what is being typed with every redraw.
 */
export const draft = (text: string) => (field: TextField | null) => {
  if (!field) return;
  const untouched = field.value === (drawn.get(field) ?? '');
  // Even the same text, written again, could move the selection.
  if (untouched && field.value !== text) field.value = text;
  drawn.set(field, text);
};
