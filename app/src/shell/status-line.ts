export type StatusKind = 'problem' | 'progress' | 'done';

export type Status = { readonly kind: StatusKind; readonly text: string };

/** The one line that says how things stand. It is read out when it changes, so the same status is not written twice. */
export function createStatusLine(element: HTMLElement) {
  return ({ kind, text }: Status): void => {
    element.classList.remove('problem', 'progress', 'done');
    element.classList.add(kind);
    if (element.textContent !== text) element.textContent = text;
  };
}
