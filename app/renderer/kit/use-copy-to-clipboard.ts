import { useEffect, useRef, useState } from 'react';

const RESET_DELAY_MS = 1600;

/** Returns a function that copies a text. `copied` is true for a moment after a successful copy. */
export function useCopyToClipboard({ resetDelayMs = RESET_DELAY_MS } = {}) {
  const [copied, setCopied] = useState(false);
  const reset = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(reset.current), []);

  async function copy(text: string): Promise<boolean> {
    clearTimeout(reset.current);
    try {
      await navigator.clipboard.writeText(text);
    } catch {
      setCopied(false);
      return false;
    }
    clearTimeout(reset.current);
    setCopied(true);
    reset.current = setTimeout(() => setCopied(false), resetDelayMs);
    return true;
  }
  return { copied, copy };
}
