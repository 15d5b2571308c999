/** How long the browser needs to draw a page after React has rendered it. */
const FRAMES_MS = 50;
const TIMEOUT_MS = 1000;

let rendered = Promise.resolve();

/**
 * Delays most read requests until the page has been rendered. React renders a page in pieces, and has to start again
 * when a response changes the state. Returns a function that must be called when the page is complete.
 */
export function delayRequestsUntilRendered(): () => void {
  let finish = () => {};
  rendered = new Promise((resolve) => {
    finish = resolve;
  });
  setTimeout(finish, TIMEOUT_MS);
  return () => void setTimeout(finish, FRAMES_MS);
}

export const waitUntilPageRendered = () => rendered;
