import { useEffect, useRef } from 'react';
import { useLatestCallback } from '../../kit/use-latest-callback';
import { useObjectUrl } from './use-object-url';

/**
 * Wait before revoking the file's URL, because the browser's PDF viewer may still read from it after the page has
 * stopped showing it.
 */
const REVOKE_DELAY_MS = 30_000;

interface PdfFrameProps {
  bytes: Uint8Array<ArrayBuffer>;
  title: string;
  /** The URL's fragment, which sets the file's name and the viewer's options. */
  fragment?: string;
  /** Called when the user clicks the viewer's save button. */
  onSave?(): void;
}

export function PdfFrame({ bytes, title, fragment = '', onSave }: PdfFrameProps) {
  const url = useObjectUrl(bytes, 'application/pdf', REVOKE_DELAY_MS);
  const frame = useRef<HTMLIFrameElement>(null);
  const save = useLatestCallback(() => onSave?.());
  useEffect(() => {
    const element = url ? frame.current : null;
    element?.addEventListener('save', save);
    return () => element?.removeEventListener('save', save);
  }, [url, save]);
  return (
    url && <iframe ref={frame} className="file-preview__frame" src={url + fragment} title={title} />
  );
}
