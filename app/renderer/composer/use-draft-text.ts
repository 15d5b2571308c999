import { type RefObject, useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useLatest } from '../kit/use-latest';
import { createSnapshotStore } from '../services/snapshot-store';
import { useStoreValueInNextTask } from '../services/use-deferred-snapshot';
import type { PromptField } from './editor/prompt-field';

export interface DraftText {
  field: RefObject<PromptField | null>;
  /** The text as the editor last reported it. */
  text: string;
  isBlank: boolean;
  hasText(): boolean;
  read(): string;
  write(text: string, caret?: 'start' | 'end'): void;
  /** Like `write`, but also works when the text field is no longer shown. */
  leave(text: string): void;
  onChange(text: string): void;
  onBlankChange(isBlank: boolean): void;
}

/** Tracks the text in the editor, and informs the page when the text changes. */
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
    const isJoined = before.trim() !== '' && initialDraft.endsWith(before);
    const added = isJoined ? initialDraft.slice(0, -before.length).trimEnd() : initialDraft;
    if (since !== before && added.trim()) access.write(`${added}\n\n${since}`);
    if (since !== before) return;
    known.publish(initialDraft);
    field.current?.open(initialDraft);
  }, [initialDraft, access, known]);

  return {
    field,
    text: useStoreValueInNextTask(known),
    // Whether the text is blank. Changes to false without delay, so that the send button is enabled as soon as the
    // first letter is typed.
    isBlank: useStoreValueInNextTask(blank, false),
    ...access,
    onChange,
    onBlankChange: blank.publish,
  };
}
