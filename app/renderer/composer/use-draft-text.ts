import { type RefObject, useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useLatest } from '../kit/use-latest';
import { createSnapshotStore } from '../services/snapshot-store';
import { useLateSnapshot } from '../services/use-late-snapshot';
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
  const [known] = useState(() => createSnapshotStore(initialDraft));
  const [blank] = useState(() => createSnapshotStore(!initialDraft.trim()));
  const latestListener = useLatest(onDraftChange);

  const onChange = useCallback(
    (next: string) => {
      known.publish(next);
      latestListener()?.(next);
    },
    [known, latestListener],
  );
  const access = useMemo(
    () => ({
      hasText: () => !blank.getSnapshot(),
      read: () => field.current?.read() ?? known.getSnapshot(),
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
    [known, blank, onChange],
  );

  useLayoutEffect(() => {
    const before = known.getSnapshot();
    if (initialDraft === before) return;
    const since = access.read();
    // The page has not heard yet of what was typed last: only what it puts before that is new.
    const isJoined = before.trim() !== '' && initialDraft.endsWith(before);
    const added = isJoined ? initialDraft.slice(0, -before.length).trimEnd() : initialDraft;
    if (since !== before && added.trim()) access.write(`${added}\n\n${since}`);
    if (since !== before) return;
    known.publish(initialDraft);
    field.current?.open(initialDraft);
  }, [initialDraft, access, known]);

  return {
    field,
    text: useLateSnapshot(known),
    // Whoever clicks right after the first letter shall meet the button that sends it.
    isBlank: useLateSnapshot(blank, false),
    ...access,
    onChange,
    onBlankChange: blank.publish,
  };
}
