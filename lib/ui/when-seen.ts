/** Calls `act` once, when the element comes into sight or within `ahead` pixels of it. Returns a function that cancels this. */
export function whenSeen(element: Element, act: () => void, ahead = 0): () => void {
  const observer = new IntersectionObserver(
    (entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      act();
    },
    // this also applies to the scrolling lists around the element
    { rootMargin: `${ahead}px`, scrollMargin: `${ahead}px` },
  );
  observer.observe(element);
  return () => observer.disconnect();
}
