/** Writing a long prompt down takes longer than a key may. */
const IDLE_MS = 300;

/** An editor's text, written down when nobody has typed for a moment, or when it is asked for. */
export interface IdleText {
  read(): string;
  /** Somebody has typed; `write` will tell what stands there then. */
  edited(write: () => string): void;
  replaced(text: string): void;
}

export function createIdleText(onChange: (text: string) => void): IdleText {
  let text = '';
  let pending: { write: () => string; timer: ReturnType<typeof setTimeout> } | null = null;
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
      forget();
      pending = { write, timer: setTimeout(read, IDLE_MS) };
    },
    replaced(next) {
      forget();
      text = next;
    },
  };
}
