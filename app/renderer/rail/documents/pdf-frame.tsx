import { useEffect, useRef } from 'react';
import { useLatest } from '../../kit/use-latest';
import { useObjectUrl } from './use-object-url';

/** The browser's viewer reads on from an address that the page no longer shows. */
const REVOKE_DELAY_MS = 30_000;

interface PdfFrameProps {
  bytes: Uint8Array<ArrayBuffer>;
  title: string;
  /** What the viewer shows of itself, and the file's name. */
  fragment?: string;
  /** By the viewer's own button. */
  onSave?(): void;
}

export function PdfFrame({ bytes, title, fragment = '', onSave }: PdfFrameProps) {
  const url = useObjectUrl(bytes, 'application/pdf', REVOKE_DELAY_MS);
  const frame = useRef<HTMLIFrameElement>(null);
  const latest = useLatest(onSave);
  useEffect(() => {
    const save = () => latest()?.();
    const element = url ? frame.current : null;
    element?.addEventListener('save', save);
    return () => element?.removeEventListener('save', save);
  }, [url, latest]);
  return (
    url && <iframe ref={frame} className="file-preview__frame" src={url + fragment} title={title} />
  );
}
