const LONGEST_MS = 60_000;

/** For the page: gives the time at which a picture was drawn in which the document is as wanted. */
export const whenDrawn = (isAsWanted: string): string => `new Promise((done, fail) => {
  const observer = new MutationObserver(look);
  const timer = setTimeout(() => fail(new Error(${JSON.stringify(`Never drawn: ${isAsWanted}`)})), ${LONGEST_MS});
  observer.observe(document, { childList: true, subtree: true, characterData: true });
  look();

  function look() {
    if (!(${isAsWanted})) return;
    observer.disconnect();
    clearTimeout(timer);
    // the task after a frame's callbacks runs when that frame has been drawn
    requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => done(Date.now());
      port2.postMessage(null);
    });
  }
})`;
