import { type KeyboardEvent, useEffect, useRef, useState } from 'react';

export interface RenameFieldProps {
  name: string;
  /** The initial text of the field. By default, this is the current name. */
  draft?: string;
  /** Describes to screen readers what is being renamed. */
  label: string;
  className?: string;
  /** Only called if the name has changed and isn't empty. */
  onRename(name: string): void;
  onEnd(byKeyboard: boolean): void;
}

/** A field that replaces a name while the user changes it. */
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
  /** Removing the focused field causes a blur event, which must not end the editing a second time. */
  const hasEnded = useRef(false);
  useEffect(() => {
    // Waits for one frame, because the menu in which the user chose "Rename" moves the focus back to the previously
    // focused element when it closes.
    const frame = requestAnimationFrame(() => {
      input.current?.focus();
      input.current?.select();
    });
    return () => cancelAnimationFrame(frame);
  }, []);

  const end = (isConfirmed: boolean, byKeyboard: boolean) => {
    if (hasEnded.current) return;
    hasEnded.current = true;
    if (isConfirmed && draft.trim() && draft !== name) onRename(draft);
    onEnd(byKeyboard);
  };
  const handleKey = (event: KeyboardEvent) => {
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
      onKeyDown={handleKey}
      onBlur={() => end(true, false)}
    />
  );
}
