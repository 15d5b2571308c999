import { type KeyboardEvent, useEffect, useRef, useState } from 'react';

interface ChatTitleFieldProps {
  title: string;
  onRename(title: string): void;
  onEnd(byKeyboard: boolean): void;
}

/** Takes the new title in the place of the old one. */
export function ChatTitleField({ title, onRename, onEnd }: ChatTitleFieldProps) {
  const [draft, setDraft] = useState(title);
  const input = useRef<HTMLInputElement>(null);
  /** Leaving the page, the field loses the focus once more. */
  const hasEnded = useRef(false);
  useEffect(() => {
    // The menu that led here gives the focus back first.
    const frame = requestAnimationFrame(() => {
      input.current?.focus();
      input.current?.select();
    });
    return () => cancelAnimationFrame(frame);
  }, []);

  const end = (isWanted: boolean, byKeyboard: boolean) => {
    if (hasEnded.current) return;
    hasEnded.current = true;
    if (isWanted && draft.trim() && draft !== title) onRename(draft);
    onEnd(byKeyboard);
  };
  const answerKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    event.stopPropagation();
    end(event.key === 'Enter', true);
  };

  return (
    <input
      ref={input}
      aria-label="Rename chat"
      className="chat-title-field"
      value={draft}
      onChange={({ target }) => setDraft(target.value)}
      onKeyDown={answerKey}
      onBlur={() => end(true, false)}
    />
  );
}
