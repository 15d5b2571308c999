/** How long the browser needs to draw a page after React has rendered it. */
const FRAMES_MS = 50;
const TIMEOUT_MS = 1000;

let rendered = Promise.resolve();

/**
 * Delays most read requests until the returned function is called. Call it when the page has been rendered: a response
 * during rendering could change the state, and React would have to start again.
 */
export function pauseRequestsWhilePageRenders(): () => void {
  let finish = () => {};
  rendered = new Promise((resolve) => {
    finish = resolve;
  });
  setTimeout(finish, TIMEOUT_MS);
  return () => void setTimeout(finish, FRAMES_MS);
}

export const waitUntilPageRendered = () => rendered;
