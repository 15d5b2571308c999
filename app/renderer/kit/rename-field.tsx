import { type KeyboardEvent, useEffect, useRef, useState } from 'react';

export interface RenameFieldProps {
  name: string;
  /** Stands in the field at first, in place of the name. */
  draft?: string;
  /** What is renamed, for whoever hears the page. */
  label: string;
  className?: string;
  /** Called only with another name, and not with an empty one. */
  onRename(name: string): void;
  onEnd(byKeyboard: boolean): void;
}

/** Takes the new name in the place of the old one. */
export function RenameField({
  name,
  draft: firstDraft = name,
  label,
  className,
  onRename,
  onEnd,
}: RenameFieldProps) {
  const [draft, setDraft] = useState(firstDraft);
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
    if (isWanted && draft.trim() && draft !== name) onRename(draft);
    onEnd(byKeyboard);
  };
  const answerKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    end(event.key === 'Enter', true);
  };

  return (
    <input
      ref={input}
      dir="auto"
      aria-label={label}
      className={className}
      value={draft}
      onChange={({ target }) => setDraft(target.value)}
      onKeyDown={answerKey}
      onBlur={() => end(true, false)}
    />
  );
}
