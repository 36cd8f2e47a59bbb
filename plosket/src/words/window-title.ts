/** Names the window, which may stand among many tabs: what is open comes first. */
export function entitle(document: Document, ...parts: readonly (string | undefined)[]): void {
  const title = [...parts, 'Plosket'].filter(Boolean).join(' · ');
  if (document.title !== title) document.title = title;
}
