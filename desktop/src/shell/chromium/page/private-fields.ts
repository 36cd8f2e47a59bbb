const FIELDS = 'input, textarea, select';

/**
 * What stands in the fields of a page, the engine writes to the disk, to bring it back after a crash: a draft, a pasted
 * link. It leaves out those that want no completion, and so no field here wants any.
 */
export function startPrivateFields(): void {
  const changes = new MutationObserver((records) => {
    for (const { addedNodes } of records) {
      for (const node of addedNodes) if (node instanceof Element) protect(node);
    }
  });
  changes.observe(document, { childList: true, subtree: true });
}

function protect(added: Element): void {
  if (added.matches(FIELDS)) added.setAttribute('autocomplete', 'off');
  for (const field of added.querySelectorAll(FIELDS)) field.setAttribute('autocomplete', 'off');
}
