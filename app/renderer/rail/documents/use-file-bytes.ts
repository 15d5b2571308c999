import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { classifyPreviewError, type PreviewFailure } from '../../transcript/files/preview-error';
import { useFileWatch } from '../../transcript/files/use-file-watch';
import type { OpenedFile } from './opened-file';

interface FileBytes {
  bytes: Uint8Array<ArrayBuffer> | null;
  failure: PreviewFailure | null;
}

/** In words of four bytes: a large file is compared within a frame or two. */
function isSame(bytes: Uint8Array<ArrayBuffer>, known: Uint8Array<ArrayBuffer> | null): boolean {
  if (known?.length !== bytes.length) return false;
  const wordsOf = ({ buffer, length }: Uint8Array) => new Uint32Array(buffer, 0, length >> 2);
  const [words, knownWords] = [wordsOf(bytes), wordsOf(known)];
  for (let place = 0; place < words.length; place++) {
    if (words[place] !== knownWords[place]) return false;
  }
  const end = words.length * 4;
  return bytes.subarray(end).every((byte, place) => byte === known[end + place]);
}

/** What a file holds now. What has been read stays until something newer is there. */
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
      setContent((known) => (isSame(bytes, known.bytes) ? known : { bytes, failure: null }));
      setIsWatched(true);
    } catch (error) {
      if (!signal.aborted) setContent({ bytes: null, failure: classifyPreviewError(error) });
    }
  }
  const loadNow = useEffectEvent(() => void load());
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever changes it wants a new reading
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
