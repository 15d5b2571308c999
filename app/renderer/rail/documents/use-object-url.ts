import { useEffect, useState } from 'react';

/**
 * Returns an object URL for the bytes. The URL stays valid for `revokeDelayMs` after the component has unmounted or
 * received other bytes.
 */
export function useObjectUrl(
  bytes: Uint8Array<ArrayBuffer> | null,
  mimeType: string,
  revokeDelayMs = 0,
): string | null {
  const [url, setUrl] = useState<string | null>(null);
  useEffect(() => {
    if (!bytes) return setUrl(null);
    const objectUrl = URL.createObjectURL(new Blob([bytes], { type: mimeType }));
    setUrl(objectUrl);
    return () => void setTimeout(() => URL.revokeObjectURL(objectUrl), revokeDelayMs);
  }, [bytes, mimeType, revokeDelayMs]);
  return url;
}
