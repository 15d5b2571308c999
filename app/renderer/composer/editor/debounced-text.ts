/**
 * The pause in typing after which the text is converted. For a long prompt, that takes too long to do on every key
 * press.
 */
const IDLE_MS = 300;
/** The longest time without an update while the user types without a pause. A crash loses no more text than that. */
const LONGEST_WAIT_MS = 1000;

/**
 * An editor's text that is converted and reported after a pause in typing, when it is read, and at regular intervals
 * while the user keeps typing.
 */
export interface DebouncedText {
  read(): string;
  /** Reports that the user has typed. `write` returns the new text once it is needed. */
  edited(write: () => string): void;
  replaced(text: string): void;
}

export function createDebouncedText(onChange: (text: string) => void): DebouncedText {
  let text = '';
  let pending: { write: () => string; timer: ReturnType<typeof setTimeout>; since: number } | null =
    null;
  const cancelPending = () => {
    if (pending) clearTimeout(pending.timer);
    const { write } = pending ?? {};
    pending = null;
    return write;
  };
  const read = () => {
    const written = cancelPending()?.() ?? text;
    if (written !== text) {
      text = written;
      onChange(text);
    }
    return text;
  };
  return {
    read,
    edited(write) {
      const now = performance.now();
      const since = pending?.since ?? now;
      cancelPending();
      const wait = Math.min(IDLE_MS, Math.max(0, since + LONGEST_WAIT_MS - now));
      pending = { write, timer: setTimeout(read, wait), since };
    },
    replaced(next) {
      cancelPending();
      text = next;
    },
  };
}
