/** Until its first frames are on the screen. */
const FRAMES_MS = 50;
const LONGEST_MS = 1000;

let drawn = Promise.resolve();

/**
 * Each change on the window has React begin anew a page that it draws piece by piece. So whatever the page
 * itself doesn't wait for is read when it is there: all but requests of high priority. Returns what to call
 * then.
 */
export function beginDrawing(): () => void {
  let end = () => {};
  drawn = new Promise((resolve) => {
    end = resolve;
  });
  setTimeout(end, LONGEST_MS);
  return () => void setTimeout(end, FRAMES_MS);
}

export const whenDrawn = () => drawn;
