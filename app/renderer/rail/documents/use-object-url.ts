import { useEffect, useState } from 'react';

/** An address of the bytes inside this page. A viewer may still read from it for a while. */
export function useObjectUrl(
  bytes: Uint8Array<ArrayBuffer> | null,
  mimeType: string,
  revokeDelayMs = 0,
): string | null {
  const [url, setUrl] = useState<string | null>(null);
  useEffect(() => {
    if (!bytes) return setUrl(null);
    const made = URL.createObjectURL(new Blob([bytes], { type: mimeType }));
    setUrl(made);
    return () => void setTimeout(() => URL.revokeObjectURL(made), revokeDelayMs);
  }, [bytes, mimeType, revokeDelayMs]);
  return url;
}
