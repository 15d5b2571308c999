/**
 * How long the user must pause typing before the text is converted to markdown. Converting a long prompt on every key
 * press would be too slow.
 */
const IDLE_MS = 300;
/**
 * The longest time between two updates while the user types without a pause. If the application crashes, only the text
 * from this time is lost.
 */
const LONGEST_WAIT_MS = 1000;

/**
 * Debounces the conversion of an editor's text to markdown. The text is converted after a pause in typing, when it is
 * read, or after `LONGEST_WAIT_MS` at the latest.
 */
export interface TextChangeDebouncer {
  read(): string;
  /**
   * Must be called when the user has typed. `createText` returns the new text, and is only called once the text is
   * needed.
   */
  edited(createText: () => string): void;
  replaced(text: string): void;
}

interface PendingUpdate {
  createText(): string;
  timer: ReturnType<typeof setTimeout>;
  firstEditAt: number;
}

export function createTextChangeDebouncer(onChange: (text: string) => void): TextChangeDebouncer {
  let text = '';
  let pending: PendingUpdate | null = null;
  const cancelPending = () => {
    if (pending) clearTimeout(pending.timer);
    pending = null;
  };
  const updateText = () => {
    const createText = pending?.createText;
    cancelPending();
    const newText = createText ? createText() : text;
    if (newText !== text) {
      text = newText;
      onChange(text);
    }
    return text;
  };
  return {
    read: updateText,
    edited(createText) {
      const now = performance.now();
      const firstEditAt = pending?.firstEditAt ?? now;
      cancelPending();
      const longestDelay = Math.max(0, firstEditAt + LONGEST_WAIT_MS - now);
      const timer = setTimeout(updateText, Math.min(IDLE_MS, longestDelay));
      pending = { createText, timer, firstEditAt };
    },
    replaced(newText) {
      cancelPending();
      text = newText;
    },
  };
}
