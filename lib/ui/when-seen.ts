/** Runs once, when the element comes into sight, or is `ahead` pixels away from it. Gives the way to call it off. */
export function whenSeen(element: Element, act: () => void, ahead = 0): () => void {
  const observer = new IntersectionObserver(
    (entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      act();
    },
    // of the lists, too, in which it stands
    { rootMargin: `${ahead}px`, scrollMargin: `${ahead}px` },
  );
  observer.observe(element);
  return () => observer.disconnect();
}
