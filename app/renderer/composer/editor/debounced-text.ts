/**
 * The pause in typing after which the text is converted to markdown. For a long prompt, this takes too long to do it on
 * every key press.
 */
const IDLE_MS = 300;
/**
 * The longest time between two updates while the user types without a pause. If the application crashes, only the text
 * from this time is lost.
 */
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

interface PendingUpdate {
  write(): string;
  timer: ReturnType<typeof setTimeout>;
  firstEditAt: number;
}

export function createDebouncedText(onChange: (text: string) => void): DebouncedText {
  let text = '';
  let pending: PendingUpdate | null = null;
  const cancelPending = () => {
    if (pending) clearTimeout(pending.timer);
    pending = null;
  };
  const read = () => {
    const write = pending?.write;
    cancelPending();
    const newText = write ? write() : text;
    if (newText !== text) {
      text = newText;
      onChange(text);
    }
    return text;
  };
  return {
    read,
    edited(write) {
      const now = performance.now();
      const firstEditAt = pending?.firstEditAt ?? now;
      cancelPending();
      const longestDelay = Math.max(0, firstEditAt + LONGEST_WAIT_MS - now);
      const timer = setTimeout(read, Math.min(IDLE_MS, longestDelay));
      pending = { write, timer, firstEditAt };
    },
    replaced(newText) {
      cancelPending();
      text = newText;
    },
  };
}
