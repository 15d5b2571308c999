import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { classifyPreviewError, type PreviewFailure } from '../../transcript/files/preview-error';
import { useFileWatch } from '../../transcript/files/use-file-watch';
import type { OpenedFile } from './opened-file';

interface FileBytes {
  bytes: Uint8Array<ArrayBuffer> | null;
  failure: PreviewFailure | null;
}

/**
 * Returns whether the file's content is unchanged. Compares four bytes at a time, so that a large file doesn't block
 * the window.
 */
function isSame(
  bytes: Uint8Array<ArrayBuffer>,
  previousBytes: Uint8Array<ArrayBuffer> | null,
): boolean {
  if (previousBytes?.length !== bytes.length) return false;
  const wordsOf = ({ buffer, length }: Uint8Array) => new Uint32Array(buffer, 0, length >> 2);
  const [words, knownWords] = [wordsOf(bytes), wordsOf(previousBytes)];
  for (let index = 0; index < words.length; index++) {
    if (words[index] !== knownWords[index]) return false;
  }
  const end = words.length * 4;
  return bytes.subarray(end).every((byte, index) => byte === previousBytes[end + index]);
}

/** Reads a file, and reads it again when it changes. The previous content remains until the new one has been read. */
export function useFileBytes(file: OpenedFile, refreshToken: number) {
  const [content, setContent] = useState<FileBytes>({ bytes: null, failure: null });
  const [isWatched, setIsWatched] = useState(false);
  const reading = useRef<AbortController>(null);

  async function load(): Promise<void> {
    reading.current?.abort();
    const controller = new AbortController();
    reading.current = controller;
    const { signal } = controller;
    try {
      const bytes = await file.read(signal);
      if (signal.aborted) return;
      setContent((previous) =>
        isSame(bytes, previous.bytes) ? previous : { bytes, failure: null },
      );
      setIsWatched(true);
    } catch (error) {
      if (!signal.aborted) setContent({ bytes: null, failure: classifyPreviewError(error) });
    }
  }
  const loadNow = useEffectEvent(() => void load());
  // biome-ignore lint/correctness/useExhaustiveDependencies: must read the file again whenever `refreshToken` changes
  useEffect(() => {
    loadNow();
    return () => reading.current?.abort();
  }, [refreshToken]);
  useFileWatch(isWatched ? file.localPath : null, load);

  return {
    ...content,
    retry() {
      setContent({ bytes: null, failure: null });
      void load();
    },
  };
}
