/** Writing a long prompt down takes longer than a key may. */
const IDLE_MS = 300;
/** Who never rests does not lose more than this. */
const LONGEST_WAIT_MS = 1000;

/**
 * An editor's text, written down when nobody has typed for a moment, when it is asked for, and now
 * and then while somebody types on.
 */
export interface IdleText {
  read(): string;
  /** Somebody has typed; `write` will tell what stands there then. */
  edited(write: () => string): void;
  replaced(text: string): void;
}

export function createIdleText(onChange: (text: string) => void): IdleText {
  let text = '';
  let pending: { write: () => string; timer: ReturnType<typeof setTimeout>; since: number } | null =
    null;
  const forget = () => {
    if (pending) clearTimeout(pending.timer);
    const { write } = pending ?? {};
    pending = null;
    return write;
  };
  const read = () => {
    const written = forget()?.() ?? text;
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
      forget();
      const wait = Math.min(IDLE_MS, Math.max(0, since + LONGEST_WAIT_MS - now));
      pending = { write, timer: setTimeout(read, wait), since };
    },
    replaced(next) {
      forget();
      text = next;
    },
  };
}
