type InPlace = {
  readonly title: string;
  readonly words?: string;
  /** Without it there is nothing to do but to wait. */
  readonly again?: () => void;
};

/**
 * Takes the place of everything in the window. Made without any of the page's own parts: one of them has failed, or none is built
 * yet.
 */
export function showInPlace({ document }: Window, { title, words, again }: InPlace): void {
  const { body } = document;
  const heading = document.createElement('h1');
  heading.textContent = title;
  const shown = document.createElement('main');
  shown.className = 'start start-problem';
  shown.append(heading);
  if (words) {
    const text = document.createElement('p');
    text.textContent = words;
    shown.append(text);
  }
  body.replaceChildren(shown);
  if (!again) return;
  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'primary';
  button.textContent = 'Try again';
  button.addEventListener('click', again);
  shown.append(button);
  button.focus();
}

export const showStartProblem = (window: Window): void =>
  showInPlace(window, {
    title: 'Quendle could not start',
    words: 'Something in this window failed. Your rooms and messages are kept as they were.',
    again: () => window.location.reload(),
  });

/** Builds a part of the window. The name tells in the log which one it was, when that fails. */
export function part<T>(name: string, build: () => T): T {
  try {
    return build();
  } catch (error) {
    throw new Error(`The part of the window that failed: ${name}`, { cause: error });
  }
}
