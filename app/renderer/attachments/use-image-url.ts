/*
 * Turns a local file or a downloaded attachment into a URL for an image element. The image hook
 * downloads under a key made from the attachment and hands the resulting Blob to the URL hook.
 * Both hooks store their input next to the result and compare the two while rendering, so an old
 * image isn't shown for a new input before the effects have run.
 */
import { useEffect, useState } from 'react';
import { useLatest } from '../kit/use-latest';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { retryUntilSuccess } from '../services/retry-until-success';

const RETRY_INTERVAL_MS = 5000;

/** Returns a URL with which an image element can show the bytes. The URL is released when the component is removed. */
export function useObjectUrl(bytes: Blob | null | undefined): string | null {
  const [made, setMade] = useState<{ bytes: Blob; url: string } | null>(null);
  useEffect(() => {
    if (!bytes) return;
    const url = URL.createObjectURL(bytes);
    setMade({ bytes, url });
    return () => URL.revokeObjectURL(url);
  }, [bytes]);
  return made && made.bytes === bytes ? made.url : null;
}

export interface ImageSource {
  file?: File;
  attachment?: AttachmentRecord;
  mimeType: string;
  loadContent?(attachment: AttachmentRecord): Promise<Uint8Array>;
}

/** Returns the URL of an image, or null for other files. Only downloads the image if there is no local file. */
export function useImageUrl(source: ImageSource | null): {
  address: string | null;
  isLoading: boolean;
} {
  const { file, attachment, loadContent } = source ?? {};
  const latest = useLatest(source);
  const [loaded, setLoaded] = useState<{ key: string; bytes: Blob | null } | null>(null);
  // New content gives a new key and so a new download. Missing parts stay empty: ID `a` and hash
  // `h` without a generation give `a::h`.
  const key =
    !file && attachment && loadContent
      ? [attachment.attachment_id, attachment.generation, attachment.content_hash].join(':')
      : null;

  useEffect(() => {
    // Read through `latest`, so that a new but equal source object doesn't restart the download.
    const { attachment, loadContent, mimeType } = latest() ?? {};
    if (!key || !attachment || !loadContent) return;
    let isCurrent = true;
    const keep = (bytes: Blob | null) => isCurrent && setLoaded({ key, bytes });
    const load = () =>
      loadContent(attachment).then(
        (bytes) => {
          keep(new Blob([new Uint8Array(bytes)], { type: mimeType || 'application/octet-stream' }));
        },
        (error) => {
          // Storing null ends the loading state even while retries continue. Only retryable errors
          // are rethrown, because a resolved promise counts as success and ends the retries.
          keep(null);
          if (error.retryable) throw error;
        },
      );
    const stop = retryUntilSuccess(load, RETRY_INTERVAL_MS);
    return () => {
      isCurrent = false;
      stop();
    };
  }, [key, latest]);

  const isKnown = loaded?.key === key;
  const bytes = file ?? (isKnown ? loaded?.bytes : null);
  const address = useObjectUrl(bytes);
  // Still loading for the short time between the arrival of the bytes and the creation of their
  // URL.
  const isLoading = key !== null && (!isKnown || Boolean(bytes && !address));
  return { address, isLoading };
}
