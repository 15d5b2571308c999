/** How long the browser needs to draw a page after React has rendered it. */
const FRAMES_MS = 50;
const TIMEOUT_MS = 1000;

let rendered = Promise.resolve();

/**
 * Delays most read requests until the returned function is called. Call that function after the page has been rendered,
 * because a response during rendering could change the state and make React render again from the start.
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
