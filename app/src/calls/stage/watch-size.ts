/** How much room an element has for what stands in it. Reading that from the page with every picture would be slow. */
export function watchSize(onChange: () => void) {
  let watched: HTMLElement | null = null;
  let size = { width: 0, height: 0 };
  const observer = new ResizeObserver(() => {
    if (!watched) return;
    size = { width: watched.clientWidth, height: watched.clientHeight };
    onChange();
  });
  return {
    get size() {
      return size;
    },
    /** Another element, or none any longer. */
    watch(element: HTMLElement | null): void {
      observer.disconnect();
      watched = element;
      if (element) observer.observe(element);
    },
  };
}
