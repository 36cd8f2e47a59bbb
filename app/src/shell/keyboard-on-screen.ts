/** A phone's keyboard covers the lower half of the page, and what one writes with it. The page is then as high as what is left. */
export function makeRoomForKeyboard({ document, visualViewport }: Window): void {
  if (!visualViewport) return;
  const { style } = document.documentElement;
  const fit = () => {
    // whoever looks closer sees a part of the page, and it stays as it is
    const isWhole = visualViewport.scale === 1;
    style.setProperty('--page-height', isWhole ? `${visualViewport.height}px` : '');
  };
  visualViewport.addEventListener('resize', fit);
}
