import { type RefObject, useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useLatest } from '../kit/use-latest';
import type { PromptField } from './editor/prompt-field';

export interface DraftText {
  field: RefObject<PromptField | null>;
  /** As of the last time it was written down. */
  text: string;
  isBlank: boolean;
  /** As of now, also before it is drawn. Unlike reading, it tells the page nothing. */
  hasText(): boolean;
  read(): string;
  write(text: string, caret?: 'start' | 'end'): void;
  /** For the page, too, when the field is gone by now. */
  leave(text: string): void;
  onChange(text: string): void;
  onBlankChange(isBlank: boolean): void;
}

/** The text that the user is writing. The editor has it; this follows, and tells the page. */
export function useDraftText(
  initialDraft: string,
  onDraftChange: ((text: string) => void) | undefined,
): DraftText {
  const field = useRef<PromptField>(null);
  const known = useRef(initialDraft);
  const [text, setText] = useState(initialDraft);
  const [isBlank, setBlank] = useState(() => !initialDraft.trim());
  const knownBlank = useRef(isBlank);
  const latestListener = useLatest(onDraftChange);

  const onChange = useCallback(
    (next: string) => {
      known.current = next;
      setText(next);
      latestListener()?.(next);
    },
    [latestListener],
  );
  const onBlankChange = useCallback((next: boolean) => {
    knownBlank.current = next;
    setBlank(next);
  }, []);
  const access = useMemo(
    () => ({
      hasText: () => !knownBlank.current,
      read: () => field.current?.read() ?? known.current,
      write(next: string, caret?: 'start' | 'end') {
        // Who sent it may have left: then the page keeps the text.
        if (!field.current) return;
        field.current.write(next, caret);
        onChange(next);
      },
      leave(next: string) {
        field.current?.write(next);
        onChange(next);
      },
    }),
    [onChange],
  );

  useLayoutEffect(() => {
    const before = known.current;
    if (initialDraft === before) return;
    const since = access.read();
    // The page has not heard yet of what was typed last: only what it puts before that is new.
    const isJoined = before.trim() !== '' && initialDraft.endsWith(before);
    const added = isJoined ? initialDraft.slice(0, -before.length).trimEnd() : initialDraft;
    if (since !== before && added.trim()) access.write(`${added}\n\n${since}`);
    if (since !== before) return;
    known.current = initialDraft;
    setText(initialDraft);
    field.current?.open(initialDraft);
  }, [initialDraft, access]);

  return { field, text, isBlank, ...access, onChange, onBlankChange };
}
