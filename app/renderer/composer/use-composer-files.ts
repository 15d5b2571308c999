/*
 * Builds the composer's handlers for files that are chosen, dropped or pasted, and for turning a
 * pasted-text file back into draft text. New files pass through one function that applies the lock
 * and the free slots. The handlers read the current props through a getter when they run, so they
 * needn't be rebuilt when the props change.
 */
import { type ChangeEvent, type ClipboardEvent, type DragEvent, useMemo, useState } from 'react';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import { useLatest } from '../kit/use-latest';
import { appendParagraph } from './add-to-draft';
import type { ChatInputProps, FilesSelectedOptions } from './chat-input-props';
import { classifyClipboard, pastedTextToFile } from './clipboard-files';
import type { DraftText } from './use-draft-text';

interface ComposerAcceptingFiles
  extends Pick<ChatInputProps, 'onFilesSelected' | 'onRemoveAttachment'> {
  isLocked: boolean;
  freeSlots: number;
  draft: Pick<DraftText, 'read' | 'write'>;
  focusSoon(): void;
}

const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files');

/** Handles files that are chosen, dropped or pasted into the composer. */
export function useComposerFileHandlers(composer: ComposerAcceptingFiles) {
  const latest = useLatest(composer);
  const [isDragging, setDragging] = useState(false);

  const handlers = useMemo(() => {
    // Passes on the files that fit and drops the rest: of five files with two free slots, the
    // first two are added. Returns the callback's result, so that a paste can tell whether its
    // file was refused.
    const add = (files: File[], options?: FilesSelectedOptions) => {
      const { isLocked, freeSlots, onFilesSelected } = latest();
      const fitting = isLocked ? [] : files.slice(0, freeSlots);
      return fitting.length > 0 ? onFilesSelected?.(fitting, options) : undefined;
    };
    const pasteAsText = (text: string) => {
      const { draft } = latest();
      draft.write(appendParagraph(draft.read(), text));
    };

    return {
      onChosen({ target }: ChangeEvent<HTMLInputElement>) {
        add([...(target.files ?? [])]);
        // Clears the field, so that the user can choose the same file again.
        target.value = '';
        latest().focusSoon();
      },
      onDragOver(event: DragEvent) {
        if (!carriesFiles(event)) return;
        event.preventDefault();
        setDragging(!latest().isLocked);
      },
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        // This event also fires when the pointer moves onto a child element, which must not end
        // the highlighting.
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) {
          setDragging(false);
        }
      },
      onDrop(event: DragEvent) {
        if (!carriesFiles(event)) return;
        // Also needed while the composer is locked: otherwise the browser would handle the dropped
        // files itself. The lock is applied in add.
        event.preventDefault();
        setDragging(false);
        add([...event.dataTransfer.files]);
        latest().focusSoon();
      },
      async onPaste(event: ClipboardEvent) {
        const { isLocked, onFilesSelected, freeSlots } = latest();
        if (isLocked || !onFilesSelected || freeSlots === 0) return;
        const { imageFiles, hasText } = classifyClipboard(event.clipboardData);
        const text = event.clipboardData.getData('text/plain');
        const textFile = pastedTextToFile(text);
        // The text comes first, so it gets the slot if only one is free.
        const files = textFile ? [textFile, ...imageFiles] : imageFiles;
        if (files.length === 0) return;
        // Must happen before the await, as the browser's own paste can't be cancelled later. If
        // text that isn't made into a file comes with images, the browser still inserts it.
        if (textFile || !hasText) event.preventDefault();
        if (!textFile) {
          add(files);
          return;
        }
        try {
          const isAccepted = await add(files, { deferUpload: true, pastedTextFile: textFile });
          // Only false counts as a refusal, not undefined. The browser's paste was cancelled, so
          // the text would be lost without this.
          if (isAccepted === false) pasteAsText(text);
        } catch {
          pasteAsText(text);
        }
      },
      async editPastedText({ _file, _localId, filename }: ComposerAttachment) {
        if (!_file) return;
        try {
          pasteAsText(await _file.text());
        } catch (error) {
          console.warn('[ChatInput] Failed to restore pasted text for editing:', error);
          return;
        }
        // Reached only once the text is in the draft. If reading fails, the attachment stays, so
        // the text isn't lost. The props are read here because they may have changed during the
        // wait.
        const { onRemoveAttachment, focusSoon } = latest();
        onRemoveAttachment?.(_localId || filename);
        focusSoon();
      },
    };
  }, [latest]);

  return { isDragging, ...handlers };
}
