/** A longer delay would fire at once. */
const LONGEST_DELAY_MS = 2 ** 31 - 1;

/** Calls once the moment has come, however far it is; the answer takes it back. */
export function callAt(time: number, call: () => void): () => void {
  let timer: NodeJS.Timeout;
  const wait = () => {
    const left = time - Date.now();
    const next = left > LONGEST_DELAY_MS ? wait : call;
    timer = setTimeout(next, Math.min(Math.max(0, left), LONGEST_DELAY_MS)).unref();
  };
  wait();
  return () => clearTimeout(timer);
}
