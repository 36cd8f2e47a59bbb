/**
 * Takes the place of everything in the window when it could not be built. Made without any of the page's own parts, since one
 * of them has failed.
 */
export function showStartProblem({ document, location }: Window): void {
  const { body } = document;
  const title = document.createElement('h1');
  title.textContent = 'Quendle could not start';
  const words = document.createElement('p');
  words.textContent = 'Something in this window failed. Your rooms and messages are kept as they were.';
  const again = document.createElement('button');
  again.type = 'button';
  again.className = 'primary';
  again.textContent = 'Try again';
  again.addEventListener('click', () => location.reload());
  const problem = document.createElement('main');
  problem.className = 'start start-problem';
  problem.append(title, words, again);
  body.replaceChildren(problem);
  again.focus();
}

/** Builds a part of the window. The name tells in the log which one it was, when that fails. */
export function part<T>(name: string, build: () => T): T {
  try {
    return build();
  } catch (error) {
    throw new Error(`The part of the window that failed: ${name}`, { cause: error });
  }
}
